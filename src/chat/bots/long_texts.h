#pragma once

#include <cstddef>
#include <string>
#include <string_view>
#include <vector>

namespace chat {

// What most platforms take as one message, in bytes.
inline constexpr std::size_t kMaxText = 4096;

// Cuts a text that is too long, at a line's or a word's end if one is near, and puts the mark behind it.
inline constexpr std::string_view kCut = "\n\n... _(content truncated due to length limit)_";
std::string Truncated(std::string text, std::size_t max = kMaxText, std::string_view mark = kCut);

// The text in pieces that are short enough, cut at the ends of lines where possible. A block of code that is cut goes
// on as one in the next piece.
std::vector<std::string> Split(std::string_view text, std::size_t max = kMaxText);

}  // namespace chat
