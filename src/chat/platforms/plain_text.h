#pragma once

#include <string>
#include <string_view>

namespace chat {

// Markdown as people read it where nothing is marked: the words without their marks, and links with their addresses.
std::string ToPlainText(std::string_view markdown);

}  // namespace chat
