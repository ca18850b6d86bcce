#pragma once

#include <string>
#include <string_view>

namespace nodes {

// In HTML, names are in small letters, whatever the selector has. Elsewhere they are as they are written.
enum class CssNames { Small, AsWritten };

// The XPath expression that finds what a CSS selector finds in a page. Throws Error for one that it can't read.
std::string XPathOfCss(std::string_view selector, CssNames names = CssNames::Small);

// A text as XPath writes it.
std::string XPathText(std::string_view text);

}  // namespace nodes
