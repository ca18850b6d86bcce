/*
 * Turns an HTML page into the plain text that a reader sees. TextOfHtml has libxml2 build a tree,
 * walks it and hands each shown node to one Writer, first to Begin and later to End. The Writer
 * does not write a gap at once but remembers the widest since the last piece of text, so a gap at
 * the very beginning or end leaves no trace. The rows of an outermost table are set between marks.
 */
#include "ai/knowledge/html_text.h"

#include <libxml/HTMLparser.h>

#include <boost/algorithm/string/replace.hpp>

#include <algorithm>
#include <memory>
#include <span>

#include "ai/knowledge/tables.h"
#include "base/text/values.h"

namespace ai {
namespace {

constexpr std::string_view kHidden[] = {"del",    "iframe", "noscript", "object", "s",
                                        "script", "strike", "style",    "svg",    "template"};
constexpr std::string_view kParagraphs[] = {
    "article", "aside",  "blockquote", "dl",   "figure", "footer", "form", "h1",  "h2",      "h3",    "h4",    "h5",
    "h6",      "header", "hr",         "main", "nav",    "ol",     "p",    "pre", "section", "table", "title", "ul"};
constexpr std::string_view kLines[] = {"address", "br",         "caption", "dd",     "div", "dt",
                                       "legend",  "figcaption", "li",      "option", "tr"};
constexpr std::string_view kCells[] = {"td", "th"};

std::string_view View(const xmlChar* text) { return text ? reinterpret_cast<const char*>(text) : ""; }

bool IsOneOf(const xmlNode* node, std::span<const std::string_view> names) {
    return node->type == XML_ELEMENT_NODE && std::ranges::find(names, View(node->name)) != names.end();
}

// Shops strike out a former price in their own ways.
bool IsStruck(const xmlNode* node) {
    if (node->type != XML_ELEMENT_NODE) return false;
    // xmlGetProp returns a copy that the caller has to free, or null without such an attribute,
    // which View turns into an empty text.
    const std::unique_ptr<xmlChar, void (*)(void*)> style(xmlGetProp(node, BAD_CAST "style"), xmlFree);
    return View(style.get()).find("line-through") != std::string_view::npos;
}

// Of several gaps in a row, only the widest is written.
enum class Gap { None, Blank, Cell, Line, Paragraph };

class Writer {
public:
    void Begin(const xmlNode* node) {
        if (IsOneOf(node, kParagraphs)) Widen(Gap::Paragraph);
        if (IsOneOf(node, kLines)) Widen(Gap::Line);
        const std::string_view name = View(node->name);
        if (name == "pre") ++verbatim_;
        if (name == "table") ++tables_;
        // Taken before the row's own gap is written, so the mark that End inserts here stands in
        // front of that gap.
        if (name == "tr" && tables_ == 1) row_ = text_.size();
        if (node->type == XML_TEXT_NODE || node->type == XML_CDATA_SECTION_NODE) Add(std::string(View(node->content)));
    }

    void End(const xmlNode* node) {
        if (IsOneOf(node, kParagraphs)) Widen(Gap::Paragraph);
        if (IsOneOf(node, kLines)) Widen(Gap::Line);
        if (IsOneOf(node, kCells)) Widen(Gap::Cell);
        const std::string_view name = View(node->name);
        if (name == "pre") --verbatim_;
        // The first row of an outermost table that holds a tab gives the names of the columns. A
        // title in a single cell is passed over: the gap after its cell gives way to the wider one
        // of the line.
        if (name == "tr" && tables_ == 1 && !in_rows_ && text_.find('\t', row_) != text_.npos) {
            text_.insert(row_, kNamesBegin);
            text_ += kRowsBegin;
            in_rows_ = true;
        }
        // The order of these tests matters: only the end of a table may lower the count, and only
        // the outermost one closes the rows.
        if (name != "table" || --tables_ > 0 || !in_rows_) return;
        text_ += kRowsEnd;
        in_rows_ = false;
    }

    std::string Take() { return std::move(text_); }

private:
    void Widen(Gap gap) { gap_ = std::max(gap_, gap); }

    void Add(std::string text) {
        boost::replace_all(text, "\xC2\xA0", " ");  // a blank that ends no line
        if (verbatim_ > 0) return Write(text);
        // After "one", the text " two  " adds " two" and leaves a Blank waiting, which is written
        // only if more text follows and no wider gap comes first.
        for (std::string_view rest = text; !rest.empty();) {
            constexpr std::string_view kBlanks = " \t\n\f\r";
            const std::size_t word = rest.find_first_not_of(kBlanks);
            if (word != 0) Widen(Gap::Blank);
            if (word == rest.npos) return;
            const std::size_t end = std::min(rest.find_first_of(kBlanks, word), rest.size());
            Write(rest.substr(word, end - word));
            rest.remove_prefix(end);
        }
    }

    void Write(std::string_view text) {
        constexpr std::string_view kGaps[] = {"", " ", "\t", "\n", "\n\n"};
        // The values of Gap are the places in kGaps, so both have to keep the same order.
        if (!text_.empty()) text_ += kGaps[static_cast<std::size_t>(gap_)];
        text_ += text;
        gap_ = Gap::None;
    }

    std::string text_;
    Gap gap_ = Gap::None;
    int verbatim_ = 0;
    int tables_ = 0;        // around this place, one within the other
    std::size_t row_ = 0;   // where the latest one begins
    bool in_rows_ = false;  // below the names of a table's columns
};

}  // namespace

bool IsHtml(std::string_view name, std::string_view content) {
    // Without a dot, rfind gives npos, which min turns into the length: the ending is empty and
    // the content decides.
    const std::string ending = base::Lower(name.substr(std::min(name.rfind('.'), name.size())));
    if (ending == ".html" || ending == ".htm") return true;
    content = base::Trim(content);
    const auto begins_with = [&](std::string_view tag) {
        return base::SameIgnoringCase(content.substr(0, tag.size()), tag);
    };
    return begins_with("<!doctype html") || begins_with("<html");
}

std::string TextOfHtml(const std::string& page) {
    // It mends all that it can, and says nothing of the rest.
    constexpr int kOptions = HTML_PARSE_RECOVER | HTML_PARSE_NOERROR | HTML_PARSE_NOWARNING | HTML_PARSE_NONET |
                             HTML_PARSE_IGNORE_ENC | HTML_PARSE_COMPACT;
    // Read as UTF-8 whatever charset the page itself declares, and without loading anything from
    // the network.
    const std::unique_ptr<xmlDoc, void (*)(xmlDoc*)> document(
        htmlReadMemory(page.data(), static_cast<int>(page.size()), nullptr, "UTF-8", kOptions), xmlFreeDoc);
    if (!document) return {};  // of an empty page
    // Without recursion, since elements may be nested without end.
    Writer writer;
    const xmlNode* node = document->children;
    while (node) {
        const bool is_hidden = IsOneOf(node, kHidden) || IsStruck(node);
        if (!is_hidden) writer.Begin(node);
        if (node->children && !is_hidden && node->type == XML_ELEMENT_NODE) {
            node = node->children;
            continue;
        }
        if (!is_hidden) writer.End(node);
        // Climbs from a last child and ends each element that is left on the way, such as a bold
        // word and then its paragraph. The document above them is no element, which ends the walk.
        while (node && !node->next) {
            node = node->parent;
            if (node && node->type == XML_ELEMENT_NODE) writer.End(node);
            else node = nullptr;
        }
        if (node) node = node->next;
    }
    return writer.Take();
}

}  // namespace ai
