/*
 * Takes UTF-8 texts apart into characters to compose accents, make small letters and tell which
 * characters form words. Most functions go through ForEachCharacter and CodeOf, where an invalid
 * byte passes as a character of its own. Composing first looks for texts that surely need no work,
 * and only then decomposes, sorts the accents and joins them to their letters.
 */
#include "base/text/characters.h"

#include <utf8proc.h>

#include <clocale>
#include <cwctype>
#include <utility>
#include <vector>

namespace base {
namespace {

// Of a letter with up to three bytes.
void Append(std::string& text, std::uint32_t code) {
    const auto add = [&](std::uint32_t byte) { text += static_cast<char>(byte); };
    if (code < 0x80) return add(code);
    if (code < 0x800) {
        // For é, 0xE9, this adds 0xC3, and the last line adds 0xA9.
        add(0xC0 | code >> 6);
    } else {
        add(0xE0 | code >> 12);
        add(0x80 | (code >> 6 & 0x3F));
    }
    add(0x80 | (code & 0x3F));
}

// Western European and Chinese letters stand as they are, which saves most texts the work.
bool IsSurelyComposed(std::string_view text) {
    constexpr std::uint32_t kFirstAccent = 0x300;
    bool is_sure = true;
    // An invalid byte has itself as its code, which is below the first accent, so it asks for no
    // work either.
    ForEachCharacter(text, [&](std::string_view character) {
        const std::uint32_t code = CodeOf(character);
        is_sure = is_sure && (code < kFirstAccent || (code >= 0x4E00 && code <= 0x9FFF));
    });
    return is_sure;
}

constexpr int kComposed = UTF8PROC_STABLE | UTF8PROC_COMPOSE;

// As utf8proc_map does, which puts thousands of accents behind one letter in order by comparing each with all others.
std::string Compose(std::string_view text, int form) {
    constexpr int kMaxParts = 32;  // the longest character has 18
    const auto options = static_cast<utf8proc_option_t>(form);
    std::vector<utf8proc_int32_t> codes;
    codes.reserve(text.size() + 1);
    for (std::string_view rest = text; !rest.empty();) {
        utf8proc_int32_t code = 0;
        const auto length = utf8proc_iterate(reinterpret_cast<const utf8proc_uint8_t*>(rest.data()),
                                             static_cast<utf8proc_ssize_t>(rest.size()), &code);
        // One invalid byte leaves the whole text as it was, also the part already decomposed.
        if (length < 0) return std::string(text);
        rest.remove_prefix(static_cast<std::size_t>(length));
        utf8proc_int32_t parts[kMaxParts];
        codes.insert(codes.end(), parts, parts + utf8proc_decompose_char(code, parts, kMaxParts, options, nullptr));
    }
    const auto accent_class = [](utf8proc_int32_t code) { return utf8proc_get_property(code)->combining_class; };
    for (auto begin = codes.begin(); begin != codes.end();) {
        const auto end = std::find_if_not(begin, codes.end(), accent_class);
        std::ranges::stable_sort(begin, end, {}, accent_class);
        begin = std::find_if(end, codes.end(), accent_class);
    }
    const auto count = static_cast<utf8proc_ssize_t>(codes.size());
    codes.push_back(0);  // it writes a zero behind the text
    // Writes the UTF-8 over the codes themselves, which fits, as each has four bytes there and
    // needs at most four. `count` was taken before the zero was added, so the zero is not part of
    // the text.
    const auto size = utf8proc_reencode(codes.data(), count, options);
    return {reinterpret_cast<const char*>(codes.data()), static_cast<std::size_t>(size)};
}

}  // namespace

std::uint32_t CodeOf(std::string_view character) {
    const auto byte = [&](std::size_t at) { return static_cast<unsigned char>(character[at]); };
    // An ASCII letter, or an invalid byte.
    if (character.size() == 1) return byte(0);
    // The first byte of a longer character begins with as many ones as it has bytes, and a zero;
    // the mask removes them. With two bytes it is 0x1F: 0xC3 0xA9 gives 3, then 3 << 6 | 0x29,
    // which is 0xE9.
    std::uint32_t code = byte(0) & (0x7FU >> character.size());
    for (std::size_t at = 1; at < character.size(); ++at) code = code << 6 | (byte(at) & 0x3FU);
    return code;
}

bool IsAscii(std::string_view text) {
    // Whether a plain char has a sign depends on the platform, so the cast makes bytes from 0x80
    // negative everywhere.
    return std::ranges::all_of(text, [](char byte) { return static_cast<signed char>(byte) >= 0; });
}

std::string LowerUnicode(std::string_view text) {
    // A locale of its own makes the result independent of the process's locale. Where the system
    // lacks it, only ASCII letters become small.
    static const locale_t letters = ::newlocale(LC_CTYPE_MASK, "C.UTF-8", nullptr);
    std::string lower;
    lower.reserve(text.size());
    ForEachCharacter(text, [&](std::string_view character) {
        const std::uint32_t code = CodeOf(character);
        // Invalid bytes come this way too and stay as they are. Characters of four bytes are kept
        // below, since Append writes at most three.
        if (character.size() == 1)
            lower += code >= 'A' && code <= 'Z' ? static_cast<char>(code + 'a' - 'A') : character[0];
        else if (character.size() > 3 || !letters) lower += character;
        else Append(lower, ::towlower_l(code, letters));
    });
    return lower;
}

bool IsLetterOrDigit(std::string_view character) {
    constexpr std::uint32_t kNonJoiner = 0x200C;
    constexpr std::uint32_t kJoiner = 0x200D;
    // Refuses an invalid byte as well as a text of several characters.
    if (SequenceLength(character) != character.size()) return false;
    const std::uint32_t code = CodeOf(character);
    const auto category = utf8proc_category(static_cast<utf8proc_int32_t>(code));
    // The categories for letters, marks and numbers follow each other in the enum, so one range
    // takes in accents too. The two joiners are in another category.
    return (category >= UTF8PROC_CATEGORY_LU && category <= UTF8PROC_CATEGORY_NO) || code == kNonJoiner ||
           code == kJoiner;
}

std::string Composed(std::string_view text) {
    return IsSurelyComposed(text) ? std::string(text) : Compose(text, kComposed);
}

std::string ComposedPlainly(std::string_view text) {
    // IsSurelyComposed would not do here: "²" lies below the first accent, yet the plain form
    // makes it "2".
    return IsAscii(text) ? std::string(text) : Compose(text, kComposed | UTF8PROC_COMPAT);
}

bool StandsAlone(std::string_view character) {
    constexpr std::pair<std::uint32_t, std::uint32_t> kRanges[] = {
        {0x1100, 0x11FF}, {0x3040, 0x30FF}, {0x3400, 0x4DBF},  {0x4E00, 0x9FFF},
        {0xAC00, 0xD7AF}, {0xF900, 0xFAFF}, {0x20000, 0x3FFFF}};
    const std::uint32_t code = CodeOf(character);
    return std::ranges::any_of(kRanges, [=](const auto& range) { return code >= range.first && code <= range.second; });
}

std::string WithSpreadCharacters(std::string_view text) {
    // Must come first: the three parts of a decomposed Korean syllable would otherwise each become
    // a word.
    const std::string composed = Composed(text);
    if (IsAscii(composed)) return composed;
    std::string spread;
    spread.reserve(composed.size());
    ForEachCharacter(composed, [&](std::string_view character) {
        // "姓名" becomes " 姓  名 ", with two blanks in the middle.
        if (StandsAlone(character)) spread.append(" ").append(character).append(" ");
        else spread += character;
    });
    return spread;
}

}  // namespace base
