#pragma once

#include <libxml/tree.h>

#include <chrono>
#include <memory>
#include <stop_token>
#include <string_view>

namespace nodes {

using HtmlTree = std::unique_ptr<xmlDoc, void (*)(xmlDoc*)>;

// Takes a page in UTF-8 apart, always as a whole. Throws Error for one that would take too much memory or time.
HtmlTree ReadHtml(std::string_view text, std::chrono::steady_clock::time_point end, std::stop_token stop);

}  // namespace nodes
