#pragma once

#include <string>
#include <string_view>
#include <vector>

// The words by which people look for a text. In Chinese, Japanese and Korean, which have no blanks, each pair of
// neighbouring characters counts as a word.
namespace ai {

std::vector<std::string> TermsOf(std::string_view query);
bool HoldsAllTerms(std::string_view text, std::string_view query);

}  // namespace ai
