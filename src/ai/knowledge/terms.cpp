/*
 * Splits a question into what a keyword search can look for. TermsOf gives the single words, and
 * pairs of neighbours for characters that stand alone, without the common words. NumbersIn gives
 * the codes and numbers, each in three spellings, since a document may write them differently.
 * Both compose and lower the query first and return sorted lists without duplicates, so the order
 * of the question is lost.
 */
#include "ai/knowledge/terms.h"

#include <algorithm>
#include <iterator>
#include <set>
#include <sstream>
#include <utility>

#include "base/text/characters.h"

namespace ai {
namespace {

// In the languages of the editor. In a short document, each of these may stand in a single passage, which would then
// seem to be what the question is about.
constexpr const char* kCommonWords = R"(
a about after all also am an and any are as at be because been before but by can could did do does doing for from get had
has have he her here him his how i if in into is it its just many may me more most much must my no not now of on one or
other our out over please s she should so some such t than that the their them then there these they this those to too up
us was we were what when where which while who whom whose why will with would you your

aber als am an auch auf aus bei bin bis bitte da damit dann das dass dem den der des die diese dieser dieses doch du ein
eine einem einen einer eines er es für gibt habe haben hat ich ihr im in ist ja kann kein keine können man mein meine mich
mir mit muss nach nicht noch nur ob oder sein sich sie sind so über um und uns unser unsere vom von vor wann warum was
welche welchem welchen welcher welches wenn wer werden wie wieso wir wird wo wohin zu zum zur

à ao aos aonde às até com como da das de depois do dos e é ela ele eles em esse essa está este esta estão eu faço foi há
isso isto já mais mas me meu minha muito na não nas no nos nosso nossa o onde os ou para pela pelo por porque posso pode
qual quais quando quanto quantos que quem são se sem ser seu sua tem tenho um uma você

а без бы был была были было быть в вам вас весь во вот все всё вы где да для до его ее её если есть еще ещё же за и из или
им их к как какая какие какой какую когда кого кому кто куда ли меня мне можно мой моя мы на надо нам нас не нет но ну о
об он она они от по почему при с сколько со так такое там то тоже только ты у уже чем что чтобы эта эти это этот я

什么 什麼 怎么 怎麼 怎样 怎樣 如何 多少 哪里 哪裡 哪些 哪个 哪個 为什 為什 可以 是否 能否 请问 請問 时候 時候 我们 我們
)";

// The set is built on the first call and split at any white space, so the line breaks in the list
// don't matter. Terms arrive composed and in lower case, and an entry written otherwise would
// never match.
bool IsCommon(const std::string& term) {
    static const std::set<std::string> words = [] {
        std::istringstream text(kCommonWords);
        return std::set<std::string>(std::istream_iterator<std::string>(text), {});
    }();
    return words.contains(term);
}

// White space and ASCII punctuation, and the punctuation of these languages.
bool Separates(std::string_view character) {
    const std::uint32_t code = base::CodeOf(character);
    if (code < 0x80) {
        const char c = static_cast<char>(code);
        // An underscore stays within a word, so "max_size" is one term.
        return !((c >= '0' && c <= '9') || (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z') || c == '_');
    }
    // The gap between FF0F and FF1A holds the full-width digits, which belong to words.
    return (code >= 0x2000 && code <= 0x206F) || (code >= 0x3000 && code <= 0x303F) ||
           (code >= 0xFF00 && code <= 0xFF0F) || (code >= 0xFF1A && code <= 0xFF20);
}

constexpr std::string_view kDigits = "0123456789";

// Whether it may stand within a number: a hyphen, also of those that phones and text programs write, a point or a
// slash.
bool Joins(std::string_view character) {
    const std::uint32_t code = base::CodeOf(character);
    return character == "-" || character == "." || character == "/" || character == "_" ||
           (code >= 0x2010 && code <= 0x2015);
}

}  // namespace

// Four neighbours ABCD that stand alone give AB, BC and CD, while a single one gives itself. This
// is why the common words of such scripts are listed in pairs. "Wi-Fi" gives "fi" and "wi".
std::vector<std::string> TermsOf(std::string_view query) {
    const std::string text = base::LowerUnicode(base::Composed(query));
    std::vector<std::string> terms;
    std::string word;
    // These are views into the text above, which therefore must not change while they are
    // collected.
    std::vector<std::string_view> alone;  // neighbours
    const auto end = [&] {
        if (!word.empty()) terms.push_back(std::exchange(word, {}));
        if (alone.size() == 1) terms.emplace_back(alone[0]);
        for (std::size_t at = 1; at < alone.size(); ++at)
            terms.push_back(std::string(alone[at - 1]) + std::string(alone[at]));
        alone.clear();
    };
    base::ForEachCharacter(text, [&](std::string_view character) {
        const bool stands_alone = base::StandsAlone(character);
        // A separator ends the current run, and so does a change between the two kinds of
        // characters. At most one of word and alone is therefore filled when end runs.
        if (Separates(character) || (stands_alone ? !word.empty() : !alone.empty())) end();
        if (stands_alone) alone.push_back(character);
        else if (!Separates(character)) word += character;
    });
    end();
    // unique only drops equal neighbours, hence the sorting.
    std::ranges::sort(terms);
    terms.erase(std::unique(terms.begin(), terms.end()), terms.end());
    std::erase_if(terms, IsCommon);
    return terms;
}

// Each entry holds the number as written, with spaces between its parts, and joined: "AB-1234"
// gives "ab-1234", "ab 1234" and "ab1234".
std::vector<std::vector<std::string>> NumbersIn(std::string_view query) {
    constexpr std::size_t kMinLength = 3;

    std::vector<std::vector<std::string>> numbers;
    std::string written, spread, joined;
    const auto end = [&] {
        // Counted in bytes without the joining characters: "1-2" is too short, "a1b" is long
        // enough, and "abc" has no digit.
        if (joined.size() >= kMinLength && joined.find_first_of(kDigits) != joined.npos)
            numbers.push_back({written, spread, joined});
        for (std::string* text : {&written, &spread, &joined}) text->clear();
    };
    std::string gap;  // what joins the next character to the number
    base::ForEachCharacter(base::LowerUnicode(base::Composed(query)), [&](std::string_view character) {
        // Held back until a letter or digit follows, so the full stop in "ab-12." doesn't become
        // part of the number. Before a number has begun, such a character only separates.
        if (!joined.empty() && Joins(character)) {
            gap += character;
            return;
        }
        const bool belongs = base::IsLetterOrDigit(character) && !base::StandsAlone(character);
        if (belongs) {
            // Looking at one byte is enough, as no byte of a longer UTF-8 character equals an
            // ASCII digit.
            const bool is_digit = kDigits.find(character[0]) != kDigits.npos;
            const bool follows_digit = !joined.empty() && kDigits.find(joined.back()) != kDigits.npos;
            // A new part begins after a joining character and wherever letters and digits meet, so
            // "xk200" is spread as "xk 200".
            if (!joined.empty() && (!gap.empty() || is_digit != follows_digit)) spread += ' ';
            written.append(gap).append(character);
            spread += character;
            joined += character;
        } else {
            end();
        }
        gap.clear();
    });
    // The text may end within a number, which no other character has closed.
    end();
    std::ranges::sort(numbers);
    numbers.erase(std::unique(numbers.begin(), numbers.end()), numbers.end());
    return numbers;
}

}  // namespace ai
