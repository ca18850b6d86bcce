#pragma once

#include <libxml/tree.h>

#include <string>

namespace nodes {

// An element of an HtmlTree as browsers write it in outerHTML and innerHTML. libxml2's own writer knows only HTML 4.
std::string OuterHtml(const xmlNode* element);
std::string InnerHtml(const xmlNode* element);

}  // namespace nodes
