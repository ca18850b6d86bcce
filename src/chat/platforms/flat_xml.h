#pragma once

#include <map>
#include <string>
#include <string_view>

namespace chat {

// The form in which WeCom and WeChat send messages: a root whose elements hold texts.
using XmlFields = std::map<std::string, std::string, std::less<>>;

// The texts by the names of their elements; the name of the root doesn't matter. Throws Error for anything that isn't
// well-formed, declares a document type or is larger than 1 MiB.
XmlFields ReadXml(std::string_view text);

// An element with a text, for an answer. What XML can't hold is left out.
std::string XmlElement(std::string_view name, std::string_view text);

}  // namespace chat
