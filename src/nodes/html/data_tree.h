#pragma once

#include <map>
#include <optional>
#include <string>
#include <string_view>

#include "triggers/feeds/xml.h"

namespace nodes {

// A file with data, in the form that libxml2's XPath searches.
struct DataTree {
    triggers::xml::Document document;
    std::map<std::string, std::string> namespaces = {};  // by the prefixes that the file gives them
};

// Names are as they are written, and those without a prefix have no namespace: "//entry/title" finds the titles of an
// Atom feed. Nothing for a web page, and for what is no XML. Throws Error for a file that is cut off.
std::optional<DataTree> ReadXml(std::string_view bytes, std::string_view content_type);

// A member of an object is an element with its name. Of a list, each value is one: {"a": [1, 2]} reads like
// <a>1</a><a>2</a>. In a list without a name they are called "item". Nothing for what is no JSON.
std::optional<DataTree> ReadJson(std::string_view text);

}  // namespace nodes
