/*
 * Turns a libxml2 tree back into HTML by appending to a single string. OuterHtml starts with the
 * element's own tag and InnerHtml with its content; from there WriteElement and WriteContent call
 * each other down the tree. Whether text is escaped depends on the element that holds it.
 */
#include "nodes/html/html_writer.h"

#include <algorithm>
#include <span>
#include <string_view>

#include "nodes/html/html_reader.h"

namespace nodes {
namespace {

// These have no end tag.
constexpr std::string_view kVoid[] = {"area",  "base",  "basefont", "bgsound", "br",    "col",
                                      "embed", "frame", "hr",       "img",     "input", "keygen",
                                      "link",  "meta",  "param",    "source",  "track", "wbr"};
// Character references are not decoded in the text of these elements.
constexpr std::string_view kRawText[] = {"iframe", "noembed", "noframes", "plaintext", "script", "style", "xmp"};

// libxml2 may leave the content of a node null, from which no string_view can be made.
std::string_view View(const xmlChar* text) { return text ? reinterpret_cast<const char*>(text) : ""; }

// Elements of SVG and MathML never match, so the text of an SVG <style> is escaped, unlike that of
// an HTML one.
bool IsOneOf(const xmlNode* element, std::span<const std::string_view> names) {
    return !HtmlTree::IsForeign(element) && std::ranges::find(names, View(element->name)) != names.end();
}

// Works byte by byte, which keeps other UTF-8 characters whole. A no-break space is two bytes: the
// inner remove_prefix takes the first and the loop the second, so "a\xC2\xA0b" becomes "a&nbsp;b".
void WriteEscaped(std::string_view text, bool is_attribute, std::string& html) {
    constexpr std::string_view kNoBreakSpace = "\xC2\xA0";
    for (; !text.empty(); text.remove_prefix(1)) {
        const char c = text.front();
        if (c == '&') html += "&amp;";
        else if (c == '<') html += "&lt;";
        else if (c == '>') html += "&gt;";
        else if (c == '"' && is_attribute) html += "&quot;";
        else if (!text.starts_with(kNoBreakSpace)) html += c;
        else {
            html += "&nbsp;";
            text.remove_prefix(1);
        }
    }
}

void WriteElement(const xmlNode* element, std::string& html);

// The reader's limit of depth bounds the recursion.
void WriteContent(const xmlNode* element, std::string& html) {
    const bool is_raw = IsOneOf(element, kRawText);
    for (const xmlNode* child = HtmlTree::ContentOf(element)->children; child; child = child->next) {
        if (child->type == XML_ELEMENT_NODE) WriteElement(child, html);
        else if (child->type == XML_COMMENT_NODE) html.append("<!--").append(View(child->content)).append("-->");
        else if (is_raw) html += View(child->content);
        else WriteEscaped(View(child->content), false, html);
    }
}

void WriteElement(const xmlNode* element, std::string& html) {
    html.append("<").append(HtmlTree::Spelling(element));
    for (const xmlAttr* attribute = element->properties; attribute; attribute = attribute->next) {
        html.append(" ").append(HtmlTree::Spelling(attribute)).append("=\"");
        // An attribute without a value has no children and is written as disabled="", for example.
        if (attribute->children) WriteEscaped(View(attribute->children->content), true, html);
        html += '"';
    }
    html += '>';
    if (IsOneOf(element, kVoid)) return;
    WriteContent(element, html);
    html.append("</").append(HtmlTree::Spelling(element)).append(">");
}

}  // namespace

std::string OuterHtml(const xmlNode* element) {
    std::string html;
    WriteElement(element, html);
    return html;
}

// The check for raw text looks at the element itself, so the content of a <script> comes out
// unescaped here too.
std::string InnerHtml(const xmlNode* element) {
    std::string html;
    WriteContent(element, html);
    return html;
}

}  // namespace nodes
