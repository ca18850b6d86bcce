#pragma once

#include <string>
#include <string_view>
#include <vector>

namespace chat {

// The words of a message, between blanks and line breaks of any kind.
std::vector<std::string_view> WordsOf(std::string_view text);

// The same for the parameters of a command: what stands between quotes is one word, also behind the "=" of a flag. A
// long dash at its front, as phones write it, is a plain one.
struct Argument {
    std::string text;
    bool isQuoted = false;  // or its value is
};
std::vector<Argument> ArgumentsOf(std::string_view text);

// In a group, the menu sends "/order@the_bot" where people type "/order".
std::string_view CommandWord(std::string_view word);
// Whether a word is written as commands are, such as "/order": a slash and a name. A path or a number is no such name.
bool IsWrittenAsCommand(std::string_view word);

}  // namespace chat
