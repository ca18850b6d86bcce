#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "nodes/html/html_reader.h"

namespace nodes {

// A parsed web page that can be searched with XPath. Neither parsing nor searching can be interrupted: see
// html_search.h.
class HtmlPage {
public:
    // `text` is UTF-8.
    explicit HtmlPage(std::string_view text);

    // What an XPath expression finds, in the page's order; nothing when it is no expression. Throws Error when it takes
    // too many steps.
    std::optional<std::vector<xmlNode*>> Find(const std::string& expression) const;

    static std::string Text(xmlNode* node);
    static std::optional<std::string> Attribute(xmlNode* node, const std::string& name);
    static std::string Outer(xmlNode* node);
    static std::string Inner(xmlNode* node);

private:
    const HtmlTree tree_;
};

}  // namespace nodes
