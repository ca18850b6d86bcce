#include "nodes/html/html_page.h"

#include <libxml/xpath.h>
#include <libxml/xpathInternals.h>
#include <re2/re2.h>

#include <unordered_set>

#include "base/error.h"
#include "base/text/values.h"
#include "nodes/html/html_writer.h"

namespace nodes {
namespace {

// The limit of XPath steps for one node; it takes some seconds to reach.
constexpr unsigned long kMaxSteps = 100'000'000;

struct Free {
    void operator()(xmlXPathContext* context) const { xmlXPathFreeContext(context); }
    void operator()(xmlXPathCompExpr* expression) const { xmlXPathFreeCompExpr(expression); }
    void operator()(xmlXPathObject* found) const { xmlXPathFreeObject(found); }
    void operator()(xmlNodeSet* set) const { xmlXPathFreeNodeSet(set); }
    void operator()(xmlChar* text) const { xmlFree(text); }
};

const xmlChar* Bytes(const std::string& text) { return reinterpret_cast<const xmlChar*>(text.c_str()); }

bool IsHtml(const xmlNode* node) { return node->doc->type == XML_HTML_DOCUMENT_NODE; }

// Of a file with data.
std::string Markup(xmlNode* node) {
    const std::unique_ptr<xmlBuffer, void (*)(xmlBuffer*)> buffer(xmlBufferCreate(), xmlBufferFree);
    xmlNodeDump(buffer.get(), node->doc, node, 0, 0);
    return reinterpret_cast<const char*>(xmlBufferContent(buffer.get()));
}

// Splits at a character that is outside quotes and brackets.
std::vector<std::string> Cut(std::string_view text, char separator) {
    std::vector<std::string> pieces(1);
    int depth = 0;
    char quote = 0;
    for (const char c : text) {
        if (quote) quote = c == quote ? 0 : quote;
        else if (c == '"' || c == '\'') quote = c;
        else if (c == '[' || c == '(') ++depth;
        else if (c == ']' || c == ')') --depth;
        else if (c == separator && depth == 0) {
            pieces.emplace_back();
            continue;
        }
        pieces.back() += c;
    }
    return pieces;
}

// The steps of a plain path; none when it is anything else, a function's value for example.
std::vector<std::string> StepsOf(std::string_view path) {
    static const re2::RE2 kStep(
        R"(\s*(?:\.|\.\.|(?:[a-z-]+\s*::\s*|@)?(?:(?:[\pL_][\w\pL.-]*:)?(?:[\pL_][\w\pL.-]*|\*)|(?:node|text|comment)\(\s*\)))\s*(?:\[(?s:.*)\]\s*)?)");
    path = base::Trim(path);
    if (path == "/") return {};
    std::vector<std::string> steps = Cut(path, '/');
    // An absolute path begins at the page, like every other.
    if (path.starts_with('/')) steps.erase(steps.begin());
    static const re2::RE2 kName(R"(\s*(?:[\pL_][\w\pL.-]*:)?(?:[\pL_][\w\pL.-]*|\*)\s*)");
    for (std::size_t at = 0; at < steps.size(); ++at) {
        std::string& step = steps[at];
        if (step.empty() && at + 1 < steps.size() && re2::RE2::FullMatch(steps[at + 1], kName)) {
            // "//a" in one step instead of one for each node.
            steps.erase(steps.begin() + static_cast<std::ptrdiff_t>(at));
            step.insert(0, "descendant::");
        }
        if (step.empty()) step = "descendant-or-self::node()";
        if (!re2::RE2::FullMatch(step, kStep)) return {};
    }
    return steps;
}

}  // namespace

HtmlPage::HtmlPage(std::variant<HtmlTree, DataTree> tree) : tree_(std::move(tree)) {
    // For this thread; libxml2 would print to the terminal.
    xmlSetStructuredErrorFunc(nullptr, [](void*, xmlError*) {});
    xmlXPathOrderDocElems(Document());
}

xmlDoc* HtmlPage::Document() const {
    const auto* const data = std::get_if<DataTree>(&tree_);
    return data ? data->document.get() : std::get<HtmlTree>(tree_).Document();
}

// libxml2 merges the results from many nodes in quadratic time. So it is asked for one step from one node at a time,
// and the results are merged here.
std::optional<std::vector<xmlNode*>> HtmlPage::Find(const std::string& expression) const {
    const std::unique_ptr<xmlXPathContext, Free> context(xmlXPathNewContext(Document()));
    context->opLimit = kMaxSteps;
    if (const auto* const data = std::get_if<DataTree>(&tree_))
        for (const auto& [prefix, address] : data->namespaces)
            xmlXPathRegisterNs(context.get(), Bytes(prefix), Bytes(address));
    if (!std::unique_ptr<xmlXPathCompExpr, Free>(xmlXPathCtxtCompile(context.get(), Bytes(expression))))
        return std::nullopt;

    std::unordered_set<xmlNode*> found;
    for (const std::string& path : Cut(expression, '|')) {
        std::vector<std::string> steps = StepsOf(path);
        if (steps.empty()) steps = {path};
        std::unordered_set<xmlNode*> from = {reinterpret_cast<xmlNode*>(Document())};
        for (const std::string& step : steps) {
            const std::unique_ptr<xmlXPathCompExpr, Free> compiled(xmlXPathCtxtCompile(context.get(), Bytes(step)));
            if (!compiled) return std::nullopt;
            std::unordered_set<xmlNode*> to;
            for (xmlNode* node : from) {
                context->node = node;
                context->opCount = 0;
                const std::unique_ptr<xmlXPathObject, Free> some(xmlXPathCompiledEval(compiled.get(), context.get()));
                if (!some &&
                    context->lastError.code == static_cast<int>(XML_XPATH_EXPRESSION_OK) + XPATH_OP_LIMIT_EXCEEDED)
                    base::ThrowInternal("the search in the page takes too long");
                if (!some) return std::nullopt;
                if (some->type != XPATH_NODESET || !some->nodesetval) continue;
                // Namespace nodes are not part of the page: they are freed with the XPath result.
                for (int at = 0; at < some->nodesetval->nodeNr; ++at)
                    if (xmlNode* one = some->nodesetval->nodeTab[at]; one->type != XML_NAMESPACE_DECL) to.insert(one);
            }
            from = std::move(to);
        }
        found.merge(from);
    }

    const std::unique_ptr<xmlNodeSet, Free> sorted(xmlXPathNodeSetCreate(nullptr));
    for (xmlNode* node : found) xmlXPathNodeSetAddUnique(sorted.get(), node);
    xmlXPathNodeSetSort(sorted.get());
    return std::vector<xmlNode*>(sorted->nodeTab, sorted->nodeTab + sorted->nodeNr);
}

std::string HtmlPage::Text(xmlNode* node) {
    const std::unique_ptr<xmlChar, Free> text(xmlNodeGetContent(node));
    return text ? reinterpret_cast<char*>(text.get()) : "";
}

std::optional<std::string> HtmlPage::Attribute(xmlNode* node, const std::string& name) {
    if (node->type != XML_ELEMENT_NODE) return std::nullopt;
    const std::size_t colon = IsHtml(node) ? name.npos : name.find(':');
    const xmlNs* space = colon == name.npos ? nullptr : xmlSearchNs(node->doc, node, Bytes(name.substr(0, colon)));
    const std::unique_ptr<xmlChar, Free> text(space ? xmlGetNsProp(node, Bytes(name.substr(colon + 1)), space->href)
                                                    : xmlGetProp(node, Bytes(IsHtml(node) ? base::Lower(name) : name)));
    if (!text) return std::nullopt;
    return reinterpret_cast<char*>(text.get());
}

std::string HtmlPage::Outer(xmlNode* node) {
    if (node->type != XML_ELEMENT_NODE) return Text(node);
    return IsHtml(node) ? OuterHtml(node) : Markup(node);
}

std::string HtmlPage::Inner(xmlNode* node) {
    if (node->type != XML_ELEMENT_NODE) return Text(node);
    if (IsHtml(node)) return InnerHtml(node);
    std::string markup;
    for (xmlNode* child = node->children; child; child = child->next) markup += Markup(child);
    return markup;
}

}  // namespace nodes
