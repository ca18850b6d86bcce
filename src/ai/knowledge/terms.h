#pragma once

#include <string>
#include <string_view>
#include <vector>

namespace ai {

// The words by which people look for a text, in lower case, without those that any question may hold ("how", "is",
// "the"). In Chinese, Japanese and Korean, which have no blanks, each pair of neighbouring characters counts as a word.
std::vector<std::string> TermsOf(std::string_view query);

}  // namespace ai
