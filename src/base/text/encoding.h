#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace base {

// A text in UTF-8 from another encoding, in which invalid bytes are replaced. Nothing when the encoding is unknown.
std::optional<std::string> Decode(std::string_view bytes, const std::string& encoding);

struct Reading;

// The encoding of a text, such as a file, that nothing else tells: by its mark, or else by its letters.
std::string EncodingOf(std::string_view bytes);
// Where that is a guess, all ways in which the text reads well, that one first.
std::vector<Reading> GuessesFor(std::string_view bytes);

// What a text such as "text/csv; charset=iso-8859-1" calls the encoding, in small letters; "" when it names none.
std::string EncodingNamedIn(std::string_view content_type);

// A text in UTF-8, without a mark. If `content_type` names its encoding, that counts.
std::string DecodeText(std::string_view bytes, std::string_view content_type = {});
// The same for a web page, which may also name its encoding itself.
std::string DecodePage(std::string_view bytes, std::string_view content_type = {});

}  // namespace base
