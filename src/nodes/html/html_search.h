#pragma once

#include <chrono>
#include <cstddef>
#include <span>
#include <stop_token>
#include <string>
#include <string_view>
#include <vector>

#include "base/json/json.h"
#include "http/message.h"

// Pages come from anywhere. On some the HTML parser or XPath takes quadratic time or memory, and neither can be
// interrupted. So a page is parsed and searched in a worker process, which is killed on a stop, a timeout or at the
// memory limit.
namespace nodes {

struct HtmlQuery {
    std::string field;  // for the messages
    bool isCss = false;
    std::string expression;  // a CSS selector, or else XPath
    std::string value;       // of each node found: "string(.)" its text, "." its outer HTML, else its inner HTML
    std::string attribute;  // unless empty: this attribute in place of `value`. With CSS, nodes without it are left out
};
BOOST_DESCRIBE_STRUCT(HtmlQuery, (), (field, isCss, expression, value, attribute))

// For each query the values that it finds in a page. It is read as its `type` says, "html", "xml" or "json", and as
// HTML for a query that finds nothing then. Throws Error when one finds nothing there either, and at a limit.
std::vector<std::vector<std::string>> SearchPage(const http::Response& page, const std::string& type,
                                                 const std::vector<HtmlQuery>& queries,
                                                 std::chrono::steady_clock::time_point deadline,
                                                 const std::stop_token& stop);

// Throws Error when that is more than all values from one page may take.
void CheckSizeOfValues(std::size_t bytes);

// Never returns when the arguments start this process as the search worker. Call it first in main.
void ServeAsPageSearch(std::span<const char* const> arguments);

}  // namespace nodes
