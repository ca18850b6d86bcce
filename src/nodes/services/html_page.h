#pragma once

#include <chrono>
#include <optional>
#include <stop_token>
#include <string>
#include <vector>

#include "http/message.h"
#include "nodes/services/html_reader.h"

namespace nodes {

// A web page, taken apart. Pages come from anywhere, so looking something up in one has an end.
class HtmlPage {
public:
    HtmlPage(const http::Response& response, std::chrono::steady_clock::time_point end, std::stop_token stop);

    // What an XPath expression finds, in the page's order; nothing when it is no expression. Throws Error when it takes
    // too long.
    std::optional<std::vector<xmlNode*>> Find(const std::string& expression) const;

    static std::string Text(xmlNode* node);
    static std::optional<std::string> Attribute(xmlNode* node, const std::string& name);
    std::string Outer(xmlNode* node) const;
    std::string Inner(xmlNode* node) const;

private:
    std::string Html(xmlNode* node) const;

    HtmlTree page_;
    const std::chrono::steady_clock::time_point end_;
    const std::stop_token stop_;
};

}  // namespace nodes
