#pragma once

#include <cstddef>
#include <cstdint>
#include <functional>
#include <string>
#include <string_view>
#include <vector>

namespace chat {

// What most platforms take as one message, in bytes.
inline constexpr std::size_t kMaxText = 4096;

// Cuts a text that is too long, at a line's or a word's end if one is near, and puts the mark behind it.
inline constexpr std::string_view kCut = "\n\n... _(content truncated due to length limit)_";
std::string Truncated(std::string text, std::size_t max = kMaxText, std::string_view mark = kCut);

// The text in pieces that are short enough, cut at the ends of lines where possible. What a cut tears, such as a block
// of code, goes on in the next piece. Of a text that would need more than ten, the tenth says that it was cut.
enum class Markup : std::uint8_t { Markdown, Html };
std::vector<std::string> Split(std::string_view text, std::size_t max = kMaxText, Markup markup = Markup::Markdown);

// Sends the pieces of a text one after the other. Before each further one, `on_rest` gets what is left of the text, so
// that whoever is cut off goes on with that: nothing that has arrived is said again.
void SendPieces(const std::vector<std::string>& pieces, const std::function<void(const std::string& piece)>& send,
                const std::function<void(const std::string& rest)>& on_rest);

}  // namespace chat
