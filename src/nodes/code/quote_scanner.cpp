/*
 * Keeps a stack of places, the innermost last, while a script grows piece by piece. `Read`
 * advances in steps: `Step` handles escapes, line ends, closing delimiters and interpolations, and
 * leaves plain code to `Open`, which applies the rules of the language. In parallel, `texts_`
 * collects what the quotes hold, so that values are seen within their text. Both stacks last from
 * one `Read` to the next, and `Finish` has to follow the last piece to end the texts still open.
 */
#include "nodes/code/quote_scanner.h"

#include <algorithm>
#include <optional>

#include "base/text/values.h"

namespace nodes {
namespace {

using Kind = Place::Kind;
using scripts::Language;
using std::string_view;

constexpr string_view kLetters = "abcdefghijklmnopqrstuvwxyzABCDEFGHIJKLMNOPQRSTUVWXYZ0123456789_";

// A Place, and the length of its opening delimiter.
struct Opening {
    std::size_t length;
    Place place;
};
using Found = std::optional<Opening>;

string_view FirstWord(string_view text) { return text.substr(0, text.find_first_not_of(kLetters)); }
string_view LastWord(string_view text) { return text.substr(text.find_last_not_of(kLetters) + 1); }

Place Quoted(string_view end) {
    return {.kind = Kind::Text, .end = std::string(end), .hasEscapes = true, .isOneLine = true};
}
Place LineComment() { return {.kind = Kind::Comment, .isOneLine = true}; }
// Text outside the PHP tags, which PHP prints literally.
Place Page() { return {.kind = Kind::Verbatim, .end = "<?"}; }

Found UsualQuotes(string_view rest) {
    if (rest[0] == '"' || rest[0] == '\'') return Opening{1, Quoted(rest.substr(0, 1))};
    return std::nullopt;
}

Found UsualComments(string_view rest) {
    if (rest.starts_with("//")) return Opening{2, LineComment()};
    if (rest.starts_with("/*")) return Opening{2, {.kind = Kind::Comment, .end = "*/"}};
    return std::nullopt;
}

Found InPython(string_view before, string_view rest, bool is_in_hole) {
    // Within an interpolation "#" can belong to a format, as in `{n:#x}`.
    if (rest[0] == '#' && !is_in_hole) return Opening{1, LineComment()};
    Found found = UsualQuotes(rest);
    if (!found) return found;
    if (const std::string triple(3, rest[0]); rest.starts_with(triple))
        found = Opening{3, {.kind = Kind::Text, .end = triple, .hasEscapes = true}};
    // The word right before the quote may be a prefix: `rf'` gives a raw text with interpolations,
    // while `in'a'` has ordinary quotes. `hasEscapes` stays set for raw strings, because in
    // `r'\''` the backslash still keeps the quote from ending it.
    const std::string prefix = base::Lower(LastWord(before));
    if (prefix.find_first_not_of("bfrtu") != std::string::npos) return found;
    if (prefix.find('r') != std::string::npos) found->place.kind = Kind::Verbatim;
    if (prefix.find_first_of("ft") != std::string::npos) found->place.hole = "{";
    return found;
}

// A slash that follows no operand begins a regular expression, not a division.
bool BeginsPattern(string_view before) {
    before = before.substr(0, before.find_last_not_of(" \t\r\n") + 1);
    const string_view word = LastWord(before);
    if (!word.empty()) return word == "return" || word == "case" || word == "typeof";
    // `i++ / 2` is a division, although a single "+" comes before a pattern.
    if (before.ends_with("++") || before.ends_with("--")) return false;
    return before.empty() || string_view("(,=:[!&|?{;+-*%<>~^").find(before.back()) != string_view::npos;
}

Found InJavaScript(string_view before, string_view rest) {
    if (const Found comment = UsualComments(rest)) return comment;
    if (rest[0] == '/' && BeginsPattern(before)) return Opening{1, Quoted("/")};
    if (rest[0] != '`') return UsualQuotes(rest);
    const Kind kind = before.ends_with("String.raw") ? Kind::Verbatim : Kind::Text;
    return Opening{1, {.kind = kind, .end = "`", .hole = "${", .hasEscapes = true}};
}

Found InPhp(string_view rest) {
    if (rest.starts_with("?>")) return Opening{2, Page()};
    if (rest.starts_with("//") || (rest[0] == '#' && !rest.starts_with("#[")))
        return Opening{1, {.kind = Kind::Comment, .end = "?>", .isOneLine = true}};
    if (rest[0] == '\'') return Opening{1, {.kind = Kind::Simple, .end = "'", .hasEscapes = true}};
    if (rest[0] == '"') return Opening{1, {.kind = Kind::Text, .end = "\"", .hole = "{$", .hasEscapes = true}};
    // A command for the shell.
    if (rest[0] == '`') return Opening{1, {.kind = Kind::Code, .end = "`", .hasEscapes = true}};
    if (!rest.starts_with("<<<")) return UsualComments(rest);
    // In `<<<'END'` the name begins at 4, right after the single quote that makes the text
    // literal; in `<<<END` it begins at 3, after "<". The minimum covers a script that stops
    // before any name.
    const std::size_t name = std::min(rest.find_first_not_of("< \t'\""), rest.size());
    Place place{.kind = Kind::Verbatim, .end = std::string(FirstWord(rest.substr(name))), .endsOnOwnLine = true};
    if (rest[name - 1] != '\'')
        place = {.kind = Kind::Text, .end = place.end, .hole = "{$", .hasEscapes = true, .endsOnOwnLine = true};
    return Opening{name + place.end.size(), place};
}

Found InLua(string_view rest) {
    const std::size_t dashes = rest.starts_with("--") ? 2 : 0;
    // For `--[==[` `dashes` is 2 and `second` is 5, so 5 - 2 - 1 = 2 equals signs give the end
    // `]==]`. Without a second bracket, two dashes begin a line comment.
    const std::size_t second = rest.find_first_not_of('=', dashes + 1);
    if (second != string_view::npos && rest[dashes] == '[' && rest[second] == '[')
        return Opening{second + 1,
                       {.kind = dashes ? Kind::Comment : Kind::Verbatim,
                        .end = "]" + std::string(second - dashes - 1, '=') + "]"}};
    return dashes ? Opening{2, LineComment()} : UsualQuotes(rest);
}

Found InGo(string_view rest) {
    if (rest[0] == '`') return Opening{1, {.kind = Kind::Verbatim, .end = "`"}};
    return rest[0] == '/' ? UsualComments(rest) : UsualQuotes(rest);
}

bool Ends(const Place& place, string_view before, string_view rest) {
    if (place.end.empty() || !rest.starts_with(place.end)) return false;
    if (!place.endsOnOwnLine) return true;
    // A here-document's end may be indented, but has to be a whole word: `ENDING` doesn't end
    // `END`.
    return FirstWord(rest) == place.end && before.substr(0, before.find_last_not_of(" \t") + 1).ends_with('\n');
}

}  // namespace

// The first place is plain code with no end and no line limit, so nothing removes it and `Current`
// always has a place to return.
QuoteScanner::QuoteScanner(Language language) : language_(language), scanner_(1) {
    if (language == Language::Php) scanner_.push_back(Page());
}

void QuoteScanner::Read(string_view script, std::size_t at) {
    while (at < script.size()) {
        const std::size_t places = scanner_.size();
        const std::size_t taken = Step(script, at);
        EndTexts(scanner_.size());
        // An unchanged depth means that the characters belong to the current place and aren't its
        // delimiters. A step of length 0 has removed a place, so `AddToText` never gets an empty
        // text.
        if (scanner_.size() == places) AddToText(script.substr(at, taken));
        at += taken;
    }
}

void QuoteScanner::Add(std::string& value) {
    is_escaping_ = false;
    if (engine::QuotedText* text = Text()) text->AddValue(value);
}

void QuoteScanner::Finish() { EndTexts(0); }

engine::QuotedText* QuoteScanner::Text() {
    if (Current().kind == Kind::Code || Current().kind == Kind::Comment) return nullptr;
    // This can only grow the list, because `EndTexts` has already dropped the texts of places that
    // were left. The last one therefore belongs to the current place.
    texts_.resize(scanner_.size());
    return &texts_.back();
}

void QuoteScanner::EndTexts(std::size_t places) {
    for (; texts_.size() > places; texts_.pop_back()) texts_.back().End();
}

void QuoteScanner::AddToText(string_view taken) {
    engine::QuotedText* text = Text();
    if (!text) return;
    if (Current().kind == Kind::Verbatim) {
        for (const char c : taken) text->Add(c);
        return;
    }
    // The text gets what the escape stands for: `\"` counts as a quote, and `\n` as a blank.
    const bool is_blank =
        taken.size() == 2 && taken[0] == '\\' && string_view("nrt").find(taken[1]) != string_view::npos;
    text->Add(is_blank ? ' ' : taken.back());
}

// Returns how many characters it has taken.
std::size_t QuoteScanner::Step(string_view script, std::size_t at) {
    const string_view rest = script.substr(at);
    const Place& place = Current();
    // In Python a backslash doesn't prevent an interpolation.
    if (rest[0] == '\\' && place.hasEscapes && !(place.hole == "{" && rest.starts_with("\\{"))) {
        // The escaped character isn't there yet, as in `"C:\{{x}}"`; `SkipValue` reports this to
        // the caller.
        is_escaping_ = rest.size() == 1;
        return rest.starts_with("\\\r\n") ? 3 : 2;
    }
    if (rest[0] == '\n') {
        // Whatever was opened inside the outermost one-line place ends along with it.
        scanner_.erase(std::ranges::find_if(scanner_, &Place::isOneLine), scanner_.end());
        return 1;
    }
    if (Ends(place, script.substr(0, at), rest)) {
        // "?>" also ends a comment, and is then read again to end the PHP code.
        const std::size_t length = place.end == "?>" ? 0 : place.end.size();
        scanner_.pop_back();
        return length;
    }
    // PHP's backquotes are code too, but have escapes, so no quotes or comments open within them.
    if (place.kind == Kind::Code && !place.hasEscapes) return Open(script, at);
    if (place.hole == "{" && rest.starts_with("{{")) return 2;
    if (place.hole.empty() || !rest.starts_with(place.hole)) return 1;
    // Taken before the push, which can move the places and leave `place` dangling.
    const std::size_t length = place.hole.size();
    scanner_.push_back({.end = "}"});
    return length;
}

std::size_t QuoteScanner::Open(string_view script, std::size_t at) {
    const string_view before = script.substr(0, at);
    const string_view rest = script.substr(at);
    const bool is_in_hole = scanner_.size() > 1;
    Found found;
    // Inner braces get a place of their own, so that their "}" doesn't end the interpolation.
    if (rest[0] == '{' && is_in_hole) found = Opening{1, {.end = "}"}};
    else if (language_ == Language::Python) found = InPython(before, rest, is_in_hole);
    else if (language_ == Language::Php) found = InPhp(rest);
    else if (language_ == Language::Lua) found = InLua(rest);
    else if (language_ == Language::Go || language_ == Language::GoVm) found = InGo(rest);
    else found = InJavaScript(before, rest);
    if (!found) return 1;
    // Begins after the delimiter, so that `Pasted::Spells` doesn't count the delimiter as part of
    // the text.
    found->place.begin = at + found->length;
    scanner_.push_back(std::move(found->place));
    return found->length;
}

}  // namespace nodes
