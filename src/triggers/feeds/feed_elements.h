#pragma once

#include "triggers/feeds/feed.h"
#include "triggers/feeds/xml.h"

// What RSS and Atom have in common.
namespace triggers {

// Elements that only hold a text, and where it goes.
template <class Part>
struct TextElement {
    std::string_view name;
    std::string Part::*text;
};
// False when the element isn't one of them. Of several equal ones the first counts.
template <class Part, std::size_t N>
bool ReadText(const TextElement<Part> (&elements)[N], Part& part, const xmlNode* element, std::string_view name) {
    for (const TextElement<Part>& known : elements) {
        if (known.name != name) continue;
        if (std::string& text = part.*known.text; text.empty()) text = xml::Markup(element);
        return true;
    }
    return false;
}

// An element of another namespace: Dublin Core, podcasts or anything else.
void ReadExtension(FeedPart& part, const xmlNode* element, xml::Name name);

// Once everything is read: takes from the extensions what the format's own elements left out.
void FillFromExtensions(FeedPart& part);

}  // namespace triggers
