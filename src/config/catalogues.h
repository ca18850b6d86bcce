#pragma once

#include <map>
#include <string>
#include <string_view>
#include <vector>

namespace config {

// The texts shown to people, in six languages, built into the program. Read once at start, then only read.
class Catalogues {
public:
    Catalogues();

    // The text in that language, else in English, else the key itself. An unknown language reads as "en".
    std::string_view Text(std::string_view language, std::string_view key) const;
    // Puts `value` where the text has "%s". Texts never reach a printf-style function.
    std::string Text(std::string_view language, std::string_view key, std::string_view value) const;
    bool Has(std::string_view language) const;
    std::vector<std::string> InAllLanguages(std::string_view key) const;

private:
    std::map<std::string, std::map<std::string, std::string, std::less<>>, std::less<>> texts_;
};

}  // namespace config
