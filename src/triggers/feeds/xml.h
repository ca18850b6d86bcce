#pragma once

#include <libxml/tree.h>

#include <memory>
#include <string>
#include <string_view>

// What the readers of feeds and OPML need of libxml2.
namespace triggers::xml {

using Document = std::unique_ptr<xmlDoc, void (*)(xmlDoc*)>;

struct Parsed {
    Document document;
    std::string cutOff = {};  // what is wrong, when the text ends before its root does; "": nothing
};

// Loads nothing from outside and knows no entities but those of XML and HTML. A document that isn't well-formed is
// mended as far as possible, as readers of feeds do, and isn't marked as well-formed; one that is cut off lacks the
// entry in which it ends. Throws Error when nothing can be read; the result has a root.
Parsed Parse(std::string_view text, const std::string& address = {}, const std::string& encoding = {});

// The name of an element with the usual prefix of its namespace, whatever prefix the document has chosen: "dc",
// "itunes", "content", "media" or "atom". Without one for the elements of the document's own format.
struct Name {
    std::string_view prefix;
    std::string_view local;
};
Name NameOf(const xmlNode* element);

// The node itself, or the next element behind it. Null when there is none.
const xmlNode* FirstElement(const xmlNode* node);
template <class Visitor>
void ForEachChild(const xmlNode* parent, Visitor&& visit) {
    for (const xmlNode* child = FirstElement(parent->children); child; child = FirstElement(child->next)) visit(child);
}

std::string Attribute(const xmlNode* element, const char* name);  // "" when it has no such attribute
std::string Text(const xmlNode* element);                         // without the white space at both ends
// The text, or the markup where elements stand in it that should have been escaped.
std::string Markup(const xmlNode* element);
// An address that is relative starts from the element's base.
std::string Link(const xmlNode* element, const std::string& address);

}  // namespace triggers::xml
