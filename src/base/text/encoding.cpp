/*
 * Turns bytes of a known or unknown encoding into UTF-8. DecodeText and DecodePage look for a name
 * and hand it to DecodeAs, which puts a mark above the name and falls back on EncodingOf when the
 * name is missing, unknown or UTF-8. EncodingOf tries marks, then UTF-8, then the old encodings.
 * Decode does the conversion and replaces what it can't read.
 */
#include "base/text/encoding.h"

#include <iconv.h>
#include <re2/re2.h>

#include <algorithm>
#include <cerrno>
#include <memory>
#include <utility>

#include "base/text/old_encodings.h"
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

// Also of one with a few damaged characters.
bool IsMostlyUtf8(std::string_view text) {
    constexpr std::size_t kValidForEachInvalid = 4;
    std::size_t valid = 0;
    std::size_t invalid = 0;
    while (!text.empty()) {
        const std::size_t length = SequenceLength(text);
        // ASCII counts on neither side, as it says nothing about the encoding.
        invalid += length == 0;
        valid += length > 1;
        text.remove_prefix(std::max<std::size_t>(length, 1));
    }
    // "Größe" in windows-1252 has two invalid bytes and no valid sequence, so 0 >= 8 fails. Eleven
    // umlauts in UTF-8 and one stray byte pass with 11 >= 4, and so does pure ASCII with 0 >= 0.
    return valid >= invalid * kValidForEachInvalid;
}

bool IsInUtf8(std::string_view text) { return text.starts_with(kUtf8Mark) || IsUtf8(text) || IsMostlyUtf8(text); }

// Its own mark is more certain than the name, and what is named UTF-8 often isn't.
std::string DecodeAs(std::string_view bytes, const std::string& name) {
    const bool has_mark = bytes.starts_with(kUtf8Mark) || IsMarkedUtf16(bytes);
    if (!has_mark && !name.empty() && name != "utf-8") {
        const auto* const known =
            std::ranges::find(kSupersets, name, &std::pair<std::string_view, std::string_view>::first);
        // iconv may not know the name; then the bytes decide, as if there were none.
        auto text = Decode(bytes, known == std::end(kSupersets) ? name : std::string(known->second));
        if (text) return std::move(*text);
    }
    const std::string encoding = EncodingOf(bytes);
    // Relies on iconv knowing every name that EncodingOf gives. For "utf-16" it takes the byte
    // order from the mark.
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
    std::size_t left = bytes.size();
    for (bool ends = false; !ends;) {
        char piece[4096];
        char* end = piece;
        std::size_t room = sizeof piece;
        // When all input is used up, one more round with a null pointer makes iconv give out what
        // it held back. An empty text has only this round.
        ends = left == 0;  // some hold back a letter for an accent that may follow
        // E2BIG only means that the piece is full, and the next round goes on from `next`.
        const bool stumbles =
            iconv(converter, ends ? nullptr : &next, &left, &end, &room) == std::size_t(-1) && errno != E2BIG;
        text.append(piece, end);
        // iconv stops with `next` at the bytes it can't read. Skipping just one of them lets it
        // find the next good character, and without the skip the loop would never end.
        if (!stumbles || left == 0) continue;
        text += kReplacement;
        ++next;
        --left;
    }
    return text;
}

std::string EncodingOf(std::string_view bytes) {
    if (IsMarkedUtf16(bytes)) return "utf-16";
    // Needs at least one reading in the list; the best is in front.
    return IsInUtf8(bytes) ? "utf-8" : LikelyReadings(bytes, OldEncodings::Windows).front().encoding;
}

std::vector<Reading> GuessesFor(std::string_view bytes) {
    if (IsMarkedUtf16(bytes) || IsInUtf8(bytes)) return {};
    std::vector<Reading> readings = LikelyReadings(bytes, OldEncodings::Windows);
    // A single reading is no guess, so there is nothing to choose from.
    if (readings.size() == 1) readings.clear();
    return readings;
}

std::string EncodingNamedIn(std::string_view content_type) {
    // Latin1 makes RE2 take each byte as a character, so input that isn't UTF-8 can be searched.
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
    // Takes the whole tag up to its ">", so that EncodingNamedIn finds the name both in a charset
    // attribute and inside a content attribute.
    static const re2::RE2 kMeta(R"((?i)(<meta[^>]*charset\s*=[^>]*))", re2::RE2::Latin1);
    std::string name = EncodingNamedIn(content_type);
    // The tag is searched for only when `content_type` names nothing, and only in the head of the
    // page.
    if (std::string meta; name.empty() && re2::RE2::PartialMatch(bytes.substr(0, kHead), kMeta, &meta))
        name = EncodingNamedIn(meta);
    return DecodeAs(bytes, name);
}

}  // namespace base
