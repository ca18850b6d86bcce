#pragma once

#include <chrono>
#include <cstddef>
#include <span>
#include <stop_token>
#include <string>
#include <string_view>
#include <vector>

#include "base/json/json.h"

// Pages come from anywhere. On some the HTML parser or XPath takes quadratic time or memory, and neither can be
// interrupted. So a page is parsed and searched in a worker process, which is killed on a stop, a timeout or at the
// memory limit.
namespace nodes {

struct HtmlQuery {
    std::string field;  // for the messages
    std::string xpath;
    std::string value;          // of each node found: "string(.)" its text, "." its outer HTML, else its inner HTML
    std::string attribute;      // unless empty: this attribute in place of `value`
    bool skipsMissing = false;  // a node without the attribute gives nothing, instead of ""
};
BOOST_DESCRIBE_STRUCT(HtmlQuery, (), (field, xpath, value, attribute, skipsMissing))

// For each query the values that it finds in a page in UTF-8. Throws Error when one finds none, and at a limit.
std::vector<std::vector<std::string>> SearchPage(std::string_view page, const std::vector<HtmlQuery>& queries,
                                                 std::chrono::steady_clock::time_point deadline,
                                                 const std::stop_token& stop);

// Throws Error when that is more than all values from one page may take.
void CheckSizeOfValues(std::size_t bytes);

// Never returns when the arguments start this process as the search worker. Call it first in main.
void ServeAsPageSearch(std::span<const char* const> arguments);

}  // namespace nodes
