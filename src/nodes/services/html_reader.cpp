#include "nodes/services/html_reader.h"

#include <libxml/HTMLparser.h>
#include <libxml/HTMLtree.h>
#include <libxml/SAX2.h>

#include "base/error.h"

namespace nodes {
namespace {

// Each element, attribute and comment takes some hundred bytes, though three may be enough to write it.
constexpr std::size_t kMostParts = 1'000'000;
constexpr int kMostDepth = 5000;
// The library compares each attribute of an element with each, and so the texts that only comments keep apart.
constexpr int kMostAttributes = 2000;
constexpr int kMostCommentsInARow = 1000;

const xmlChar* Bytes(const char* text) { return reinterpret_cast<const xmlChar*>(text); }
bool Is(const xmlNode* node, const char* name) { return node && xmlStrEqual(node->name, Bytes(name)); }

// Hands the text to the library piece by piece, and looks at what it makes of it.
class Reader {
public:
    Reader(std::string_view text, std::chrono::steady_clock::time_point end, std::stop_token stop)
        : rest_(text), end_(end), stop_(std::move(stop)) {}

    HtmlTree Read() {
        if (!parser_) throw std::bad_alloc();
        parser_->_private = this;
        parser_->sax->startElement = [](void* parser, const xmlChar* name, const xmlChar** attributes) {
            if (Of(parser).AdmitsElement(attributes)) xmlSAX2StartElement(parser, name, attributes);
        };
        parser_->sax->comment = [](void* parser, const xmlChar* text) {
            if (Of(parser).AdmitsComment()) xmlSAX2Comment(parser, text);
        };
        parser_->sax->processingInstruction = nullptr;
        const auto give = [](void* self, char* into, int room) { return static_cast<Reader*>(self)->Give(into, room); };
        // At its own limits of depth and length the library would silently leave the rest out.
        constexpr int kOptions = HTML_PARSE_RECOVER | HTML_PARSE_NOERROR | HTML_PARSE_NOWARNING | HTML_PARSE_NONET |
                                 HTML_PARSE_IGNORE_ENC | int{XML_PARSE_HUGE};
        HtmlTree tree(htmlCtxtReadIO(parser_.get(), give, nullptr, this, nullptr, "UTF-8", kOptions), xmlFreeDoc);
        if (refusal_ || !tree) throw base::Error(base::codes::kInternal, refusal_ ? refusal_ : "the page is no HTML");
        return tree;
    }

private:
    static Reader& Of(void* parser) { return *static_cast<Reader*>(static_cast<htmlParserCtxt*>(parser)->_private); }

    int Give(char* into, int room) {
        if (stop_.stop_requested()) refusal_ = "the reading of the page was canceled";
        else if (std::chrono::steady_clock::now() > end_) refusal_ = "the reading of the page takes too long";
        // That is its room for names and values, which it doubles as needed.
        else if (parser_->maxatts > 4 * kMostAttributes) refusal_ = "an element of the page has too many attributes";
        if (refusal_) return 0;
        const std::size_t count = rest_.copy(into, static_cast<std::size_t>(room));
        rest_.remove_prefix(count);
        return static_cast<int>(count);
    }

    bool AdmitsElement(const xmlChar** attributes) {
        comments_ = 0;
        for (; attributes && *attributes; attributes += 2) ++parts_;
        if (parser_->nameNr > kMostDepth) refusal_ = "the elements of the page are nested too deeply";
        return Admits();
    }

    bool AdmitsComment() {
        if (++comments_ > kMostCommentsInARow) refusal_ = "the page has too many comments in a row";
        return Admits();
    }

    bool Admits() {
        if (++parts_ > kMostParts) refusal_ = "the page has more than a million elements and attributes";
        return !refusal_;
    }

    const std::unique_ptr<htmlParserCtxt, void (*)(htmlParserCtxt*)> parser_{htmlNewParserCtxt(), htmlFreeParserCtxt};
    std::string_view rest_;
    const std::chrono::steady_clock::time_point end_;
    const std::stop_token stop_;
    std::size_t parts_ = 0;
    int comments_ = 0;  // since the last element
    const char* refusal_ = nullptr;
};

// Browsers put the rows of a table into a <tbody> that few pages write, and people copy their selectors from there.
void AddTableBodies(xmlNode* node) {
    while (node) {
        if (Is(node, "tr") && Is(node->parent, "table")) {
            xmlNode* const body = xmlAddPrevSibling(node, xmlNewDocNode(node->doc, nullptr, Bytes("tbody"), nullptr));
            for (xmlNode* row; (row = body->next) && (row->type != XML_ELEMENT_NODE || Is(row, "tr"));) {
                xmlUnlinkNode(row);
                xmlAddChild(body, row);
            }
        }
        xmlNode* next = xmlFirstElementChild(node);
        for (; !next && node; node = node->parent) next = xmlNextElementSibling(node);
        node = next;
    }
}

}  // namespace

HtmlTree ReadHtml(std::string_view text, std::chrono::steady_clock::time_point end, std::stop_token stop) {
    HtmlTree tree = Reader(text, end, std::move(stop)).Read();
    AddTableBodies(xmlDocGetRootElement(tree.get()));
    return tree;
}

}  // namespace nodes
