#pragma once

#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <string>
#include <string_view>

#include "base/text/utf8.h"

namespace base {

// Hands each character of a text to `take`. An invalid byte counts as one.
template <class Take>
void ForEachCharacter(std::string_view text, Take&& take) {
    while (!text.empty()) {
        const std::size_t length = std::max<std::size_t>(SequenceLength(text), 1);
        take(text.substr(0, length));
        text.remove_prefix(length);
    }
}

std::uint32_t CodeOf(std::string_view character);
bool IsAscii(std::string_view text);

// In small letters, also those beyond ASCII.
std::string LowerUnicode(std::string_view text);

// Whether it is a letter or digit of any script, or a sign that belongs to one, such as an accent or a joiner.
bool IsLetterOrDigit(std::string_view character);

// With each accented letter as one character, as keyboards write it. A Mac's file names have accents as characters of
// their own. What isn't UTF-8 stays as it is.
std::string Composed(std::string_view text);

// The composed text with the usual character in place of each that only looks different, such as "fi" as one sign.
std::string ComposedPlainly(std::string_view text);

// Chinese, Japanese and Korean have no blanks between words, so a search takes each of their characters as a word.
bool StandsAlone(std::string_view character);

// The composed text with blanks around all characters of these languages, for an index that goes by blanks.
std::string WithSpreadCharacters(std::string_view text);

}  // namespace base
