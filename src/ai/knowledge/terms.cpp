#include "ai/knowledge/terms.h"

#include <algorithm>
#include <utility>

#include "base/text/characters.h"

namespace ai {
namespace {

// White space and ASCII punctuation, and the punctuation of these languages.
bool Separates(std::string_view character) {
    const std::uint32_t code = base::CodeOf(character);
    if (code < 0x80) {
        const char c = static_cast<char>(code);
        return !((c >= '0' && c <= '9') || (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z') || c == '_');
    }
    return (code >= 0x2000 && code <= 0x206F) || (code >= 0x3000 && code <= 0x303F) ||
           (code >= 0xFF00 && code <= 0xFF0F) || (code >= 0xFF1A && code <= 0xFF20);
}

}  // namespace

std::vector<std::string> TermsOf(std::string_view query) {
    std::vector<std::string> terms;
    std::string word;
    std::vector<std::string_view> alone;  // neighbours
    const auto end = [&] {
        if (!word.empty()) terms.push_back(std::exchange(word, {}));
        if (alone.size() == 1) terms.emplace_back(alone[0]);
        for (std::size_t at = 1; at < alone.size(); ++at)
            terms.push_back(std::string(alone[at - 1]) + std::string(alone[at]));
        alone.clear();
    };
    base::ForEachCharacter(query, [&](std::string_view character) {
        const bool stands_alone = base::StandsAlone(character);
        if (Separates(character) || (stands_alone ? !word.empty() : !alone.empty())) end();
        if (stands_alone) alone.push_back(character);
        else if (!Separates(character)) word += character;
    });
    end();
    std::ranges::sort(terms);
    terms.erase(std::unique(terms.begin(), terms.end()), terms.end());
    return terms;
}

bool HoldsAllTerms(std::string_view text, std::string_view query) {
    const std::string lowered = base::LowerUnicode(text);
    const auto terms = TermsOf(query);
    return !terms.empty() && std::ranges::all_of(terms, [&](const std::string& term) {
        return lowered.find(base::LowerUnicode(term)) != lowered.npos;
    });
}

}  // namespace ai
