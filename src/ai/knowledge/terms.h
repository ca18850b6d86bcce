#pragma once

#include <string>
#include <string_view>
#include <vector>

namespace ai {

// The words by which people look for a text, in lower case, without those that any question may hold ("how", "is",
// "the"). In Chinese, Japanese and Korean, which have no blanks, each pair of neighbouring characters counts as a word.
std::vector<std::string> TermsOf(std::string_view query);

// The numbers by which people name a thing, such as "BK-65440": each as it stands there, as "bk 65440" and as
// "bk65440", since documents may write it in another way. Those of one or two characters are amounts.
std::vector<std::vector<std::string>> NumbersIn(std::string_view query);

}  // namespace ai
