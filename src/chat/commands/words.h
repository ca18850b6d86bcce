#pragma once

#include <string>
#include <string_view>
#include <vector>

namespace chat {

// The words of a message, between blanks and line breaks of any kind.
std::vector<std::string_view> WordsOf(std::string_view text);

// The same for the parameters of a command: what stands between quotes is one word, also behind the "=" of a flag.
std::vector<std::string> ArgumentsOf(std::string_view text);

// In a group, the menu sends "/order@the_bot" where people type "/order".
std::string_view CommandWord(std::string_view word);

}  // namespace chat
