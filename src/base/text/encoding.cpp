#include "base/text/encoding.h"

#include <iconv.h>
#include <re2/re2.h>

#include <algorithm>
#include <cerrno>
#include <memory>
#include <utility>

#include "base/text/utf8.h"
#include "base/text/values.h"

namespace base {
namespace {

constexpr std::string_view kUtf8Mark = "\xEF\xBB\xBF";

// Texts that name the first encoding are read in the second, a superset, as browsers do.
constexpr std::pair<std::string_view, std::string_view> kSupersets[] = {
    {"iso-8859-1", "windows-1252"},
    {"latin1", "windows-1252"},
    {"us-ascii", "windows-1252"},
    {"gb2312", "gb18030"},
    {"gbk", "gb18030"},
    {"shift_jis", "cp932"},
    {"euc-kr", "cp949"},
};

bool IsMarkedUtf16(std::string_view text) { return text.starts_with("\xFF\xFE") || text.starts_with("\xFE\xFF"); }

bool IsLatin(unsigned char c) { return (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z'); }

// Also of one with a few damaged characters.
bool IsMostlyUtf8(std::string_view text) {
    constexpr std::size_t kValidForEachInvalid = 4;
    std::size_t valid = 0;
    std::size_t invalid = 0;
    while (!text.empty()) {
        const std::size_t length = SequenceLength(text);
        invalid += length == 0;
        valid += length > 1;
        text.remove_prefix(std::max<std::size_t>(length, 1));
    }
    return valid >= invalid * kValidForEachInvalid;
}

// The functions below tell how well a text would read in an encoding, mostly by which letters stand side by side.

// Accented letters stand beside plain ones, as in "Größe".
int FitsWestern(std::string_view text) {
    enum Kind { Other, Plain, Accented };
    int fit = 0;
    Kind previous = Other;
    for (const unsigned char c : text) {
        const Kind kind = IsLatin(c) ? Plain : c >= 0xC0 && c != 0xD7 && c != 0xF7 ? Accented : Other;
        if (kind + previous == Plain + Accented) ++fit;
        if (kind == Accented && previous == Accented) --fit;
        previous = kind;
    }
    return fit;
}

// Words have only Cyrillic letters, and signs are rare.
int FitsCyrillic(std::string_view text) {
    enum Kind { Other, Latin, Cyrillic };
    constexpr std::string_view kUsualSigns = "\xA0\xAB\xB0\xB9\xBB";  // a space, quotes, "°" and "№"
    int fit = 0;
    Kind previous = Other;
    for (const unsigned char c : text) {
        const Kind kind = IsLatin(c) ? Latin : c >= 0xC0 || c == 0xA8 || c == 0xB8 ? Cyrillic : Other;
        if (kind == Cyrillic && previous == Cyrillic) ++fit;
        if (kind + previous == Latin + Cyrillic) --fit;
        if (kind == Other && c >= 0xA0 && kUsualSigns.find(static_cast<char>(c)) == kUsualSigns.npos) fit -= 2;
        previous = kind;
    }
    return fit;
}

// Characters have two bytes. Nearly all are among the common ones, whose first byte is in a certain range.
struct Chinese {
    unsigned char firstCommon;
    unsigned char lastCommon;
    unsigned char lowestSecond;
};
constexpr Chinese kSimplified{0xB0, 0xD7, 0xA1};
constexpr Chinese kTraditional{0xA4, 0xC6, 0x40};

int FitsChinese(std::string_view text, const Chinese& encoding) {
    enum Kind { Other, Latin, Common };
    int fit = 0;
    Kind previous = Other;
    for (std::size_t at = 0; at < text.size(); ++at) {
        const auto first = static_cast<unsigned char>(text[at]);
        Kind kind = IsLatin(first) ? Latin : Other;
        if (first >= 0x80) {
            const auto second = static_cast<unsigned char>(at + 1 < text.size() ? text[at + 1] : 0);
            if (second >= 0x40) ++at;
            const bool is_usual = second >= encoding.lowestSecond;
            if (is_usual && first >= encoding.firstCommon && first <= encoding.lastCommon) {
                kind = Common;
                // Seldom so in other encodings, even where the character stands alone.
                if (second > 0xA0) ++fit;
            } else if (!is_usual || first < 0xA1 || first > 0xA3) {  // there are the signs
                fit -= 2;
            }
        }
        if (kind == Common && previous == Common) fit += 2;
        if (kind + previous == Latin + Common) --fit;
        previous = kind;
    }
    return fit;
}

// Its own mark is more certain than the name, and what is named UTF-8 often isn't.
std::string DecodeAs(std::string_view bytes, const std::string& name) {
    const bool has_mark = bytes.starts_with(kUtf8Mark) || IsMarkedUtf16(bytes);
    if (!has_mark && !name.empty() && name != "utf-8") {
        const auto* const known =
            std::ranges::find(kSupersets, name, &std::pair<std::string_view, std::string_view>::first);
        auto text = Decode(bytes, known == std::end(kSupersets) ? name : std::string(known->second));
        if (text) return std::move(*text);
    }
    const std::string encoding = EncodingOf(bytes);
    if (encoding != "utf-8") return *Decode(bytes, encoding);
    if (bytes.starts_with(kUtf8Mark)) bytes.remove_prefix(kUtf8Mark.size());
    return ToUtf8(bytes);
}

}  // namespace

std::optional<std::string> Decode(std::string_view bytes, const std::string& encoding) {
    const iconv_t converter = iconv_open("UTF-8", encoding.c_str());
    if (converter == reinterpret_cast<iconv_t>(-1)) return std::nullopt;
    const std::unique_ptr<void, int (*)(iconv_t)> owner(converter, iconv_close);
    std::string text;
    char* next = const_cast<char*>(bytes.data());
    for (std::size_t left = bytes.size(); left > 0;) {
        char piece[4096];
        char* end = piece;
        std::size_t room = sizeof piece;
        const bool stumbles = iconv(converter, &next, &left, &end, &room) == std::size_t(-1) && errno != E2BIG;
        text.append(piece, end);
        if (!stumbles || left == 0) continue;
        text += kReplacement;
        ++next;
        --left;
    }
    return text;
}

std::string EncodingOf(std::string_view bytes) {
    if (IsMarkedUtf16(bytes)) return "utf-16";
    if (bytes.starts_with(kUtf8Mark) || IsUtf8(bytes) || IsMostlyUtf8(bytes)) return "utf-8";
    // The first of those that fit equally well.
    const std::pair<int, const char*> fits[] = {{FitsWestern(bytes), "windows-1252"},
                                                {FitsChinese(bytes, kSimplified), "gb18030"},
                                                {FitsChinese(bytes, kTraditional), "big5"},
                                                {FitsCyrillic(bytes), "windows-1251"}};
    return std::ranges::max_element(fits, {}, &std::pair<int, const char*>::first)->second;
}

std::string EncodingNamedIn(std::string_view content_type) {
    static const re2::RE2 kNamed(R"((?i)charset\s*=\s*["']?([\w.:-]+))", re2::RE2::Latin1);
    std::string name;
    re2::RE2::PartialMatch(content_type, kNamed, &name);
    return Lower(name);
}

std::string DecodeText(std::string_view bytes, std::string_view content_type) {
    return DecodeAs(bytes, EncodingNamedIn(content_type));
}

std::string DecodePage(std::string_view bytes, std::string_view content_type) {
    constexpr std::size_t kHead = 4096;
    static const re2::RE2 kMeta(R"((?i)(<meta[^>]*charset\s*=[^>]*))", re2::RE2::Latin1);
    std::string name = EncodingNamedIn(content_type);
    if (std::string meta; name.empty() && re2::RE2::PartialMatch(bytes.substr(0, kHead), kMeta, &meta))
        name = EncodingNamedIn(meta);
    return DecodeAs(bytes, name);
}

}  // namespace base
