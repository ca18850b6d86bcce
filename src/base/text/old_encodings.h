#pragma once

#include <string>
#include <string_view>
#include <vector>

namespace base {

// Programs that know no Unicode write texts in the encodings of Windows, hardly ever in others, and names into ZIP
// archives in those of DOS.
enum class OldEncodings { Windows, Dos };

struct Reading {
    std::string encoding;
    std::string text;  // the lines with letters beyond ASCII, or the first of many
};

// Judged by its letters, the ways in which a text reads well, each of them different. The likeliest is first; there is
// always one.
std::vector<Reading> LikelyReadings(std::string_view bytes, OldEncodings among);

}  // namespace base
