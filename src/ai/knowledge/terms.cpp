#include "ai/knowledge/terms.h"

#include <algorithm>
#include <utility>

#include "base/utf8.h"
#include "base/values.h"

namespace ai {
namespace {

std::uint32_t CodeOf(std::string_view character) {
    const auto byte = [&](std::size_t at) { return static_cast<unsigned char>(character[at]); };
    if (character.size() == 1) return byte(0);
    std::uint32_t code = byte(0) & (0x7FU >> character.size());
    for (std::size_t at = 1; at < character.size(); ++at) code = code << 6 | (byte(at) & 0x3FU);
    return code;
}

bool StandsAlone(std::string_view character) {
    constexpr std::pair<std::uint32_t, std::uint32_t> kRanges[] = {
        {0x1100, 0x11FF}, {0x3040, 0x30FF}, {0x3400, 0x4DBF},  {0x4E00, 0x9FFF},
        {0xAC00, 0xD7AF}, {0xF900, 0xFAFF}, {0x20000, 0x3FFFF}};
    const std::uint32_t code = CodeOf(character);
    return std::ranges::any_of(kRanges, [=](const auto& range) { return code >= range.first && code <= range.second; });
}

// White space and ASCII punctuation, and the punctuation of these languages.
bool Separates(std::string_view character) {
    const std::uint32_t code = CodeOf(character);
    if (code < 0x80) {
        const char c = static_cast<char>(code);
        return !((c >= '0' && c <= '9') || (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z') || c == '_');
    }
    return (code >= 0x2000 && code <= 0x206F) || (code >= 0x3000 && code <= 0x303F) ||
           (code >= 0xFF00 && code <= 0xFF0F) || (code >= 0xFF1A && code <= 0xFF20);
}

template <class Take>
void ForEachCharacter(std::string_view text, Take&& take) {
    while (!text.empty()) {
        const std::size_t length = std::max<std::size_t>(base::SequenceLength(text), 1);
        take(text.substr(0, length));
        text.remove_prefix(length);
    }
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
    ForEachCharacter(query, [&](std::string_view character) {
        const bool stands_alone = StandsAlone(character);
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
    const std::string lowered = base::Lower(text);
    const auto terms = TermsOf(query);
    return !terms.empty() && std::ranges::all_of(terms, [&](const std::string& term) {
        return lowered.find(base::Lower(term)) != lowered.npos;
    });
}

std::string WithSpreadCharacters(std::string_view text) {
    std::string spread;
    spread.reserve(text.size());
    ForEachCharacter(text, [&](std::string_view character) {
        if (StandsAlone(character)) spread.append(" ").append(character).append(" ");
        else spread += character;
    });
    return spread;
}

}  // namespace ai
