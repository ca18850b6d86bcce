#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <variant>
#include <vector>

#include "nodes/html/data_tree.h"
#include "nodes/html/html_reader.h"

namespace nodes {

// A parsed web page, or file with data, that can be searched with XPath. Neither parsing nor searching can be
// interrupted: see html_search.h.
class HtmlPage {
public:
    // `text` is UTF-8.
    explicit HtmlPage(std::string_view text) : HtmlPage(HtmlTree(text)) {}
    explicit HtmlPage(std::variant<HtmlTree, DataTree> tree);

    // What an XPath expression finds, in the page's order; nothing when it is no expression. Throws Error when it takes
    // too many steps.
    std::optional<std::vector<xmlNode*>> Find(const std::string& expression) const;

    static std::string Text(xmlNode* node);
    static std::optional<std::string> Attribute(xmlNode* node, const std::string& name);
    static std::string Outer(xmlNode* node);
    static std::string Inner(xmlNode* node);

private:
    xmlDoc* Document() const;

    const std::variant<HtmlTree, DataTree> tree_;
};

}  // namespace nodes
