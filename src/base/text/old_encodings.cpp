#include "base/text/old_encodings.h"

#include <algorithm>
#include <array>
#include <cstdint>

#include "base/text/characters.h"
#include "base/text/encoding.h"

namespace base {
namespace {

// One byte for each letter.
struct Letters {
    const char* ofWindows;
    const char* ofDos;     // null: there they are missing
    const char* ofOthers;  // the same for a Mac or Unix
    bool withLatin;        // words mix these letters with A to Z
    std::vector<std::string_view> alphabets;
};

// Two bytes for each character. Most of a text are common ones, whose first byte is in a certain range.
struct Characters {
    const char* name;
    unsigned char firstCommon;
    unsigned char lastCommon;
    unsigned char lowestSecond;
    unsigned char firstSign;
    unsigned char lastSign;
};

constexpr Characters kCharacters[] = {{"gb18030", 0xB0, 0xD7, 0xA1, 0xA1, 0xA3},
                                      {"big5", 0xA4, 0xC6, 0x40, 0xA1, 0xA3},
                                      {"cp949", 0xB0, 0xC8, 0xA1, 0xA1, 0xA3},
                                      {"cp932", 0x82, 0x97, 0x40, 0x81, 0x81}};

// Around letters of any language.
constexpr std::string_view kSigns = "\u00A0°€…–—’·©®™µ№×،؛؟";
// The same, but alone and never within a word: letters look so in the wrong encoding.
constexpr std::string_view kOuterSigns = "£¥¡¿¹²³¼½¾ªº±§‘‚“”„«»‹›•";
constexpr std::string_view kLastLetters = "ךםןףץς";  // only the last of a word is written so

bool IsLatin(char byte) { return (byte >= 'a' && byte <= 'z') || (byte >= 'A' && byte <= 'Z'); }
bool IsDigit(char byte) { return byte >= '0' && byte <= '9'; }
bool IsBeyondAscii(char byte) { return static_cast<signed char>(byte) < 0; }

double Share(double part, std::size_t whole) { return whole == 0 ? 1 : part / static_cast<double>(whole); }

class LetterEncoding {
public:
    LetterEncoding(const char* name, const Letters& letters) : name_(name) {
        for (std::size_t at = 0; at < bytes_.size(); ++at) {
            const char character = static_cast<char>(at);
            Byte& byte = bytes_[at];
            if (!IsBeyondAscii(character)) {
                byte.is_letter = IsLatin(character);
                byte.is_capital = byte.is_letter && character <= 'Z';
                byte.alphabets = letters.withLatin ? ~0U : 0;
                continue;
            }
            const std::string text = *Decode({&character, 1}, name);
            const std::string small = LowerUnicode(text);
            byte.is_outer_sign = kOuterSigns.find(text) != kOuterSigns.npos;
            byte.is_letter = !byte.is_outer_sign && kSigns.find(text) == kSigns.npos;
            byte.is_capital = small != text;
            byte.is_last = kLastLetters.find(text) != kLastLetters.npos;
            for (std::size_t alphabet = 0; alphabet < letters.alphabets.size(); ++alphabet)
                if (letters.alphabets[alphabet].find(small) != std::string_view::npos) byte.alphabets |= 1U << alphabet;
        }
    }

    const char* Name() const { return name_; }

    // How much of what lies beyond ASCII reads well, up to 1.
    double FitOf(std::string_view text) const {
        std::size_t whole = 0;
        std::size_t fits = 0;
        std::array<std::size_t, 32> fits_alphabet{};
        while (!text.empty()) {
            std::size_t size = 0;
            while (size < text.size() && (Of(text[size]).is_letter || IsWithinWord(text, size))) ++size;
            const std::string_view word = text.substr(0, size);
            if (size == 0 && text.size() > 1 && Of(text[0]).is_outer_sign && Of(text[1]).is_outer_sign) ++whole;
            text.remove_prefix(std::max<std::size_t>(size, 1));
            const auto weight = static_cast<std::size_t>(std::ranges::count_if(word, IsBeyondAscii));
            if (weight == 0) continue;
            whole += weight;
            // A single letter in front of a number is a currency's sign.
            const std::uint32_t alphabets = size == 1 && !text.empty() && IsDigit(text[0]) ? 0 : AlphabetsOf(word);
            if (alphabets != 0) fits += weight;
            for (std::size_t at = 0; at < fits_alphabet.size(); ++at)
                if ((alphabets >> at & 1) != 0) fits_alphabet[at] += weight;
        }
        // Names come from anywhere, but most of a text is in one language.
        return Share(static_cast<double>(fits + std::ranges::max(fits_alphabet)) / 2, whole);
    }

private:
    struct Byte {
        bool is_letter = false;
        bool is_capital = false;
        bool is_last = false;
        bool is_outer_sign = false;
        std::uint32_t alphabets = 0;  // a bit for each that has the letter
    };
    const Byte& Of(char byte) const { return bytes_[static_cast<unsigned char>(byte)]; }

    bool IsWithinWord(std::string_view text, std::size_t at) const {
        return Of(text[at]).is_outer_sign && at > 0 && at + 1 < text.size() && Of(text[at + 1]).is_letter;
    }

    // Those that have all letters of a word. It begins with a capital, consists of them or has none.
    std::uint32_t AlphabetsOf(std::string_view word) const {
        std::uint32_t alphabets = ~0U;
        std::size_t capitals = 0;
        for (std::size_t at = 0; at < word.size(); ++at) {
            const Byte& byte = Of(word[at]);
            if (byte.is_capital ? capitals++ < at : capitals > 1) return 0;
            if (byte.is_last && at + 1 < word.size()) return 0;
            alphabets &= byte.alphabets;
        }
        return alphabets;
    }

    const char* name_;
    std::array<Byte, 256> bytes_{};
};

std::vector<LetterEncoding> MakeLetterEncodings(const char* Letters::*names) {
    const Letters all[] = {
        {"windows-1252",
         "cp850",
         "macintosh",
         true,
         {"äöüß", "àâæçéèêëîïôùûüÿœ", "áéíñóúü", "áâãàçéêíóôõúü", "àèéìíòóùî", "åæøéèêóòâôäö", "éëïöüèóáíúêç"}},
        {"windows-1255", nullptr, nullptr, false, {"אבגדהוזחטיךכלםמןנסעףפץצקרשת׳״"}},
        {"windows-1251",
         "cp866",
         "koi8-u",
         false,
         {"абвгдеёжзийклмнопрстуфхцчшщъыьэюя", "абвгґдеєжзиіїйклмнопрстуфхцчшщьюя", "абвгдеёжзійклмнопрстуўфхцчшыьэюя",
          "абвгдђежзијклљмнњопрстћуфхцчџш"}},
        {"windows-1256",
         nullptr,
         "iso-8859-6",
         false,
         {"ءآأؤإئابةتثجحخدذرزسشصضطظعغفقكلمنهوىيـًٌٍَُِّْ", "آابپتثجچحخدذرزژسشصضطظعغفقکگلمنوهيئء"}},
        {"windows-1250",
         "cp852",
         nullptr,
         true,
         {"ąćęłńóśźż", "áčďéěíňóřšťúůýž", "áäčďéíĺľňóôŕšťúýž", "áéíóöőúüű", "ăâîşţ", "čćđšž"}},
        {"windows-1253", "cp737", nullptr, false, {"αβγδεζηθικλμνξοπρςστυφχψωάέήίόύώϊϋ"}},
        {nullptr, nullptr, "cp932", false, {"ｦｧｨｩｪｫｬｭｮｯｰｱｲｳｴｵｶｷｸｹｺｻｼｽｾｿﾀﾁﾂﾃﾄﾅﾆﾇﾈﾉﾊﾋﾌﾍﾎﾏﾐﾑﾒﾓﾔﾕﾖﾗﾘﾙﾚﾛﾜﾝﾞﾟ"}},
        {nullptr, nullptr, "windows-874", false, {"กขฃคฅฆงจฉชซฌญฎฏฐฑฒณดตถทธนบปผฝพฟภมยรฤลฦวศษสหฬอฮฯะัาำิีึืฺุูเแโใไๅๆ็่้๊๋์ํ๎"}},
        {"windows-1254", "cp857", nullptr, true, {"çğıiöşüâîû"}},
        {"windows-1257", "cp775", nullptr, true, {"ąčęėįšųūž", "āčēģīķļņšūž", "äõöüšž"}},
        {"windows-1252",
         "cp850",
         nullptr,
         true,
         {"áæðéíóöúýþ"}},  // of Iceland; in Turkey they are others, which are likelier
    };
    std::vector<LetterEncoding> encodings;
    for (const Letters& letters : all)
        if (const char* const name = letters.*names) encodings.emplace_back(name, letters);
    return encodings;
}

double FitOf(const Characters& characters, std::string_view text) {
    const auto byte = [&](std::size_t at) { return static_cast<unsigned char>(at < text.size() ? text[at] : 0); };
    std::size_t whole = 0;
    double fits = 0;
    for (std::size_t at = 0; at < text.size(); ++at) {
        const unsigned char first = byte(at);
        if (first < 0x80) continue;
        const unsigned char second = byte(at + 1);
        const std::size_t weight = second >= 0x80 ? 2 : 1;
        whole += weight;
        if (second < 0x40) continue;
        // "Ação" and "Été"
        const char before = at > 0 ? text[at - 1] : ' ';
        const bool is_within_word = at + 2 < text.size() && IsLatin(text[at + 2]) &&
                                    (IsLatin(before) || (!IsBeyondAscii(before) && IsLatin(text[at + 1])));
        ++at;
        if (second < characters.lowestSecond || is_within_word) continue;
        const bool is_usual = (first >= characters.firstCommon && first <= characters.lastCommon) ||
                              (first >= characters.firstSign && first <= characters.lastSign);
        // Names have rare characters, too.
        fits += static_cast<double>(weight) * (is_usual ? 1 : first > characters.lastCommon ? 0.5 : 0);
    }
    return Share(fits, whole);
}

// Those that tell something, as far as it takes.
std::string LinesBeyondAscii(std::string_view text) {
    constexpr std::size_t kMaxBytes = 64 << 10;
    std::string lines;
    while (!text.empty() && lines.size() < kMaxBytes) {
        std::string_view line = text.substr(0, kMaxBytes);  // a file may be one long line
        line = line.substr(0, line.find('\n'));
        if (std::ranges::any_of(line, IsBeyondAscii)) lines.append(line).append("\n");
        text.remove_prefix(std::min(line.size() + 1, text.size()));
    }
    return lines;
}

}  // namespace

std::vector<Reading> LikelyReadings(std::string_view bytes, OldEncodings among) {
    static const std::vector<LetterEncoding> kOfWindows = MakeLetterEncodings(&Letters::ofWindows);
    static const std::vector<LetterEncoding> kOfDos = MakeLetterEncodings(&Letters::ofDos);
    static const std::vector<LetterEncoding> kOfOthers = MakeLetterEncodings(&Letters::ofOthers);
    const std::string text = LinesBeyondAscii(bytes);
    struct Candidate {
        const char* name;
        double fit;
    };
    // The first of those that fit equally well is the likeliest.
    std::vector<Candidate> candidates;
    for (const LetterEncoding& encoding : among == OldEncodings::Windows ? kOfWindows : kOfDos) {
        candidates.push_back({encoding.Name(), encoding.FitOf(text)});
        if (candidates.size() > 1) continue;
        for (const Characters& characters : kCharacters)
            candidates.push_back({characters.name, FitOf(characters, text)});
    }
    const auto sort = [&] { std::ranges::stable_sort(candidates, std::greater(), &Candidate::fit); };
    sort();
    // Spreadsheet programs can also write for DOS or a Mac. Such files are rare.
    constexpr double kGoodFit = 0.9;
    if (among == OldEncodings::Windows && candidates[0].fit < kGoodFit) {
        for (const auto* encodings : {&kOfDos, &kOfOthers})
            for (const LetterEncoding& encoding : *encodings)
                candidates.push_back({encoding.Name(), encoding.FitOf(text)});
        sort();
    }

    constexpr double kMargin = 0.05;
    std::vector<Reading> likely;
    for (const Candidate& candidate : candidates) {
        if (candidate.fit < candidates[0].fit - kMargin) break;
        std::string reading = *Decode(text, candidate.name);
        if (std::ranges::find(likely, reading, &Reading::text) == likely.end())
            likely.push_back({candidate.name, std::move(reading)});
    }
    return likely;
}

}  // namespace base
