#pragma once

#include <string>
#include <string_view>

namespace nodes {

// The XPath expression that finds what a CSS selector finds in an HTML page. Throws Error for one that it can't read.
std::string XPathOfCss(std::string_view selector);

// A text as XPath writes it.
std::string XPathText(std::string_view text);

}  // namespace nodes
