#include "nodes/html/html_reader.h"

#include <libxml/HTMLtree.h>
#include <myhtml/myhtml.h>

#include <string>

#include "base/error.h"
#include "base/text/values.h"

namespace nodes {
namespace {

// Each element, attribute and comment takes some hundred bytes, though three may be enough to write it.
constexpr std::size_t kMaxParts = 1'000'000;
// The parser looks through all open elements for each tag.
constexpr std::size_t kMaxDepth = 5000;
// libxml2 takes quadratic time in the attributes of an element, and in texts that are separated only by comments.
constexpr std::size_t kMaxAttributes = 2000;
constexpr std::size_t kMaxCommentsInARow = 1000;

const xmlChar* Bytes(const char* text) { return reinterpret_cast<const xmlChar*>(text ? text : ""); }

template <class T>
T* Allocated(T* pointer) {
    if (!pointer) throw std::bad_alloc();
    return pointer;
}

void CheckDepth(std::size_t depth) {
    if (depth > kMaxDepth) base::ThrowInternal("the elements of the page are nested too deeply");
}

std::size_t CountAttributes(myhtml_tree_node_t* node) {
    std::size_t count = 0;
    for (auto* one = myhtml_node_attribute_first(node); one; one = one->next) ++count;
    if (count > kMaxAttributes) base::ThrowInternal("an element of the page has too many attributes");
    return count;
}

// The page in the parser's own tree. The limits are checked while it grows; their errors pass through the parser.
class ParsedPage {
public:
    explicit ParsedPage(std::string_view text) {
        if (myhtml_init(parser_.get(), MyHTML_OPTIONS_PARSE_MODE_SINGLE, 1, 0) != MyHTML_STATUS_OK ||
            myhtml_tree_init(tree_.get(), parser_.get()) != MyHTML_STATUS_OK)
            throw std::bad_alloc();
        const auto inserted = [](myhtml_tree_t*, myhtml_tree_node_t* node, void* self) {
            static_cast<ParsedPage*>(self)->Check(node);
        };
        myhtml_callback_tree_node_insert_set(tree_.get(), inserted, this);
        if (myhtml_parse(tree_.get(), MyENCODING_UTF_8, text.data(), text.size()) != MyHTML_STATUS_OK)
            base::ThrowInternal("the page is no HTML");
    }

    myhtml_tree_node_t* Document() const { return myhtml_tree_get_document(tree_.get()); }

private:
    void Check(myhtml_tree_node_t* node) {
        if (node->tag_id == MyHTML_TAG__TEXT) return;
        CheckDepth(tree_->open_elements->length);
        comments_ = node->tag_id == MyHTML_TAG__COMMENT ? comments_ + 1 : 0;
        if (comments_ > kMaxCommentsInARow) base::ThrowInternal("the page has too many comments in a row");
        parts_ += 1 + CountAttributes(node);
        if (parts_ > kMaxParts) base::ThrowInternal("the page has more than a million elements and attributes");
    }

    const std::unique_ptr<myhtml_t, decltype(&myhtml_destroy)> parser_{Allocated(myhtml_create()), myhtml_destroy};
    const std::unique_ptr<myhtml_tree_t, decltype(&myhtml_tree_destroy)> tree_{Allocated(myhtml_tree_create()),
                                                                               myhtml_tree_destroy};
    std::size_t parts_ = 0;
    std::size_t comments_ = 0;  // since the last element
};

// The parser cuts the prefix off some attributes of SVG and MathML.
std::string NameOf(myhtml_tree_attr_t* attribute) {
    const std::string name(attribute->key.data, attribute->key.length);
    if (attribute->ns == MyHTML_NAMESPACE_XLINK) return "xlink:" + name;
    if (attribute->ns == MyHTML_NAMESPACE_XML) return "xml:" + name;
    if (attribute->ns == MyHTML_NAMESPACE_XMLNS && name != "xmlns") return "xmlns:" + name;
    return name;
}

}  // namespace

// Copies the parser's tree. What libxml2 has no place for goes into the fields that it leaves to its users: `psvi` is a
// name's spelling, `extra` marks a foreign element, and `_private` is a template's content.
class HtmlTree::Builder {
public:
    explicit Builder(HtmlTree& tree) : tree_(tree), document_(tree.Document()) {
        document_->dict = Allocated(xmlDictCreate());
    }

    void Copy(const ParsedPage& page) {
        struct Level {
            myhtml_tree_node_t* next;
            xmlNode* parent;
        };
        std::vector<Level> levels = {{page.Document()->child, reinterpret_cast<xmlNode*>(document_)}};
        while (!levels.empty()) {
            const auto [node, parent] = levels.back();
            if (!node) {
                levels.pop_back();
                continue;
            }
            levels.back().next = node->next;
            // Misplaced tags can add levels and attributes after the parser's check of an element.
            CheckDepth(levels.size() - 1);
            CountAttributes(node);
            if (node->tag_id == MyHTML_TAG__TEXT)
                xmlAddChild(parent, Allocated(xmlNewDocText(document_, Bytes(myhtml_node_text(node, nullptr)))));
            else if (node->tag_id == MyHTML_TAG__COMMENT)
                xmlAddChild(parent, Allocated(xmlNewDocComment(document_, Bytes(myhtml_node_text(node, nullptr)))));
            else if (node->tag_id != MyHTML_TAG__DOCTYPE) levels.push_back({node->child, AddElement(parent, node)});
        }
    }

private:
    // Returns the parent for the element's content.
    xmlNode* AddElement(xmlNode* parent, myhtml_tree_node_t* source) {
        const std::string spelling = Allocated(myhtml_tag_name_by_id(source->tree, source->tag_id, nullptr));
        xmlNode* const element =
            Allocated(xmlNewDocNode(document_, nullptr, Bytes(base::Lower(spelling).c_str()), nullptr));
        xmlAddChild(parent, element);
        element->psvi = Store(spelling);
        element->extra = source->ns != MyHTML_NAMESPACE_HTML;
        for (auto* one = myhtml_node_attribute_first(source); one; one = one->next) AddAttribute(element, one);
        if (source->tag_id != MyHTML_TAG_TEMPLATE || IsForeign(element)) return element;
        xmlNode* const content =
            tree_.templateContents_.emplace_back(Allocated(xmlNewDocFragment(document_)), xmlFreeNode).get();
        element->_private = content;
        return content;
    }

    void AddAttribute(xmlNode* element, myhtml_tree_attr_t* source) {
        if (source->key.length == 0) return;
        const std::string spelling = NameOf(source);
        const std::string name = base::Lower(spelling);
        // Of two with the same name the first counts, but the parser keeps both.
        if (xmlHasProp(element, Bytes(name.c_str()))) return;
        Allocated(xmlNewProp(element, Bytes(name.c_str()), Bytes(source->value.data)))->psvi = Store(spelling);
    }

    xmlChar* Store(const std::string& name) {
        return const_cast<xmlChar*>(Allocated(xmlDictLookup(document_->dict, Bytes(name.c_str()), -1)));
    }

    HtmlTree& tree_;
    xmlDoc* const document_;
};

HtmlTree::HtmlTree(std::string_view text) : document_(Allocated(htmlNewDocNoDtD(nullptr, nullptr)), xmlFreeDoc) {
    Builder(*this).Copy(ParsedPage(text));
}

std::string_view HtmlTree::Spelling(const xmlNode* element) { return static_cast<const char*>(element->psvi); }
std::string_view HtmlTree::Spelling(const xmlAttr* attribute) { return static_cast<const char*>(attribute->psvi); }
bool HtmlTree::IsForeign(const xmlNode* element) { return element->extra != 0; }

const xmlNode* HtmlTree::ContentOf(const xmlNode* element) {
    return element->_private ? static_cast<const xmlNode*>(element->_private) : element;
}

}  // namespace nodes
