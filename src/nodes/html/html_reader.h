#pragma once

#include <libxml/tree.h>

#include <memory>
#include <string_view>
#include <vector>

namespace nodes {

// A page as browsers build it with scripts turned off, in the form that libxml2's XPath searches. Names of elements and
// attributes are in lower case and have no namespace.
class HtmlTree {
public:
    // Parses UTF-8 by the rules of HTML5, always as a whole. Throws Error for a page that exceeds a limit. The parser
    // can't be trusted with a hostile page, so the server comes here only through html_search.h.
    explicit HtmlTree(std::string_view text);

    xmlDoc* Document() const { return document_.get(); }

    // The name as SVG and MathML write it, "viewBox" for example.
    static std::string_view Spelling(const xmlNode* element);
    static std::string_view Spelling(const xmlAttr* attribute);
    // Whether the element belongs to SVG or MathML.
    static bool IsForeign(const xmlNode* element);
    // The parent of an element's content. That is the element itself, but a <template> keeps its content outside of
    // the page, where no search finds it.
    static const xmlNode* ContentOf(const xmlNode* element);

private:
    class Builder;

    std::unique_ptr<xmlDoc, void (*)(xmlDoc*)> document_;
    std::vector<std::unique_ptr<xmlNode, void (*)(xmlNode*)>> templateContents_;
};

}  // namespace nodes
