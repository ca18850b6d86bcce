/*
 * Translates a CSS selector into an XPath expression in one pass from left to right. Reader's
 * methods share the position at_: each takes its part of the text, leaves at_ behind it and
 * returns a piece of XPath, so their order of calls is the grammar. Selector nests what it has
 * read so far as a condition on the next compound, while RelativeSelector, for ":has()", nests the
 * other way round. What can't be translated ends in Refuse, which throws with the selector's text.
 */
#include "nodes/html/css_selector.h"

#include <fmt/format.h>

#include <algorithm>
#include <charconv>

#include "base/error.h"
#include "base/reason.h"
#include "base/text/values.h"

namespace nodes {
namespace {

bool IsBlank(char c) { return c == ' ' || (c >= '\t' && c <= '\r'); }
bool IsDigit(char c) { return c >= '0' && c <= '9'; }
bool IsName(char c) {
    // The last test takes bytes of 128 and above, so letters that UTF-8 writes in several bytes
    // stay whole in a name.
    return IsDigit(c) || (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z') || c == '_' || c == '-' || (c & 0x80);
}

// Parsing recurses for each ":not(" and ":has(", so the length is limited to protect the stack.
constexpr std::size_t kMaxLetters = 2000;

// Elements are numbered from 1 on both sides.
std::string Before(std::string_view name) { return fmt::format("count(preceding-sibling::{})", name); }
std::string After(std::string_view name) { return fmt::format("count(following-sibling::{})", name); }

// These look at one neighbour, however long the list.
std::string First(std::string_view name) { return fmt::format("not(preceding-sibling::{}[1])", name); }
std::string Last(std::string_view name) { return fmt::format("not(following-sibling::{}[1])", name); }

class Reader {
public:
    Reader(std::string_view text, CssNames names) : text_(text), names_(names) {}

    // Alternatives become a union: "a, b" gives "/descendant::*[self::a] |
    // /descendant::*[self::b]".
    std::string Selectors() {
        if (text_.size() > kMaxLetters) Refuse();
        std::string all = Selector();
        while (TakeIf(',')) all += " | " + Selector();
        if (at_ < text_.size()) Refuse();
        return all;
    }

private:
    [[noreturn]] void Refuse() const {
        base::ThrowInvalid(fmt::format("\"{:.200}\" is no CSS selector that can be used", text_),
                           base::Because("no_selector").At("extract").With("value", text_));
    }

    // The '\0' at the end belongs to no class of characters, so loops over blanks stop there
    // without a check of their own.
    char Next() const { return at_ < text_.size() ? text_[at_] : '\0'; }
    bool TakeIf(char c) {
        // The second test keeps at_ inside the text if c is '\0', which Next() also gives at the
        // end.
        if (Next() != c || at_ == text_.size()) return false;
        ++at_;
        return true;
    }
    void Expect(char c) {
        if (!TakeIf(c)) Refuse();
    }
    bool SkipBlanks() {
        const std::size_t start = at_;
        while (IsBlank(Next())) ++at_;
        return at_ > start;
    }

    // Compound selectors, each a condition on the next: its ancestor or preceding sibling. With "[1]" the first one
    // found will do.
    std::string Selector() {
        SkipBlanks();
        std::string conditions = Compound();
        for (;;) {
            // A blank is a relation only if no sign follows: in "a > b" the ">" counts. Blanks
            // before a comma or the end mean nothing, so they are skipped before that test.
            const bool has_blank = SkipBlanks();
            if (at_ == text_.size() || Next() == ',') return "/descendant::*" + conditions;
            // The place of "[1]" matters. After the conditions it stops at the nearest match; for
            // "+" it stands before them, because the direct neighbour itself has to match.
            std::string_view relation = "[ancestor::*{}[1]]";
            if (TakeIf('>')) relation = "[parent::*{}]";
            else if (TakeIf('+')) relation = "[preceding-sibling::*[1]{}]";
            else if (TakeIf('~')) relation = "[preceding-sibling::*{}[1]]";
            else if (!has_blank) Refuse();
            SkipBlanks();
            // For "div > p", "[self::div]" is wrapped first and the result is
            // "/descendant::*[self::p][parent::*[self::div]]".
            conditions = Compound() + fmt::format(fmt::runtime(relation), conditions);
        }
    }

    // What stands in ":has()": "> img", "a b", "+ p". It leads away from the element, so here each compound is a
    // condition of the one before.
    std::string RelativeSelector() {
        std::string_view step = "descendant::*";
        if (TakeIf('>')) step = "child::*";
        else if (TakeIf('+')) step = "following-sibling::*[1]";
        else if (TakeIf('~')) step = "following-sibling::*";
        SkipBlanks();
        std::string path = std::string(step) + Compound();
        const bool has_blank = SkipBlanks();
        if (Next() == ',' || Next() == ')') return path + "[1]";
        // Only looks at the sign, since the call below takes it as its own first step.
        if (!has_blank && Next() != '>' && Next() != '+' && Next() != '~') Refuse();
        // "> a b" gives "child::*[self::a][descendant::*[self::b][1]][1]".
        return fmt::format("{}[{}][1]", path, RelativeSelector());
    }

    std::string Has() {
        Expect('(');
        std::string any;
        do {
            SkipBlanks();
            any += (any.empty() ? "" : " or ") + RelativeSelector();
        } while (TakeIf(','));
        Expect(')');
        return any;
    }

    // "a.link[href]:first-child" as conditions.
    std::string Compound() {
        std::string conditions;
        std::string name;
        const std::size_t start = at_;
        // "*" sets no condition and leaves the name empty, so an "-of-type" selector after it is
        // refused.
        if (!TakeIf('*') && IsName(Next())) {
            name = NameInPage();
            conditions = fmt::format("[self::{}]", name);
        }
        while (const char c = Next()) {
            if (c != '#' && c != '.' && c != '[' && c != ':') break;
            conditions += "[" + Condition(name) + "]";
        }
        // Tests the position and not the conditions, because "*" is valid and has none.
        if (at_ == start) Refuse();
        return conditions;
    }

    std::string Condition(const std::string& name) {
        if (TakeIf('#')) return "@id=" + XPathText(Name());
        if (TakeIf('.')) return HasWord("class", Name());
        if (TakeIf('[')) return Attribute();
        Expect(':');
        return Pseudo(base::Lower(Name()), name);
    }

    static std::string HasWord(std::string_view attribute, const std::string& word) {
        // The blanks around both sides make it match whole words: "link" is found in "big link"
        // but not in "links".
        return fmt::format("contains(concat(' ',normalize-space(@{}),' '),{})", attribute, XPathText(" " + word + " "));
    }

    std::string Attribute() {
        SkipBlanks();
        const std::string name = NameInPage();
        SkipBlanks();
        if (TakeIf(']')) return "@" + name;
        const char kind = Next();
        // Steps over the first sign of "~=", "^=" and the like. A plain "=" is left for Expect.
        if (kind != '=') ++at_;
        Expect('=');
        SkipBlanks();
        const std::string value = Text();
        SkipBlanks();
        Expect(']');
        const std::string text = XPathText(value);
        // In CSS, an empty value never matches as a prefix, a suffix or a part.
        if (value.empty() && kind != '=' && kind != '|') return "false()";
        switch (kind) {
            case '=': return fmt::format("@{}={}", name, text);
            case '~': return HasWord(name, value);
            // "en" matches "en" and "en-US", but not "english".
            case '|': return fmt::format("@{0}={1} or starts-with(@{0},{2})", name, text, XPathText(value + "-"));
            case '^': return fmt::format("starts-with(@{},{})", name, text);
            case '*': return fmt::format("contains(@{},{})", name, text);
            // XPath 1.0 has no ends-with(). For "file.pdf" and ".pdf" the substring starts at
            // 8-4+1=5, which gives ".pdf". For an attribute shorter than the text it gives the
            // whole attribute, which can't be equal.
            case '$': return fmt::format("substring(@{0},string-length(@{0})-string-length({1})+1)={1}", name, text);
            default: Refuse();
        }
    }

    std::string Pseudo(const std::string& word, const std::string& name) {
        if (word == "first-child") return First("*");
        if (word == "last-child") return Last("*");
        if (word == "only-child") return First("*") + " and " + Last("*");
        if (word == "empty") return "not(node())";
        if (word == "contains") {
            Expect('(');
            SkipBlanks();
            const std::string text = Text();
            SkipBlanks();
            Expect(')');
            // The "." stands for all text inside the element, also that of its descendants.
            return fmt::format("contains(.,{})", XPathText(text));
        }
        if (word == "not") {
            Expect('(');
            SkipBlanks();
            const std::string conditions = Compound();
            SkipBlanks();
            Expect(')');
            // The conditions need a step to stand on, hence "self::*". There are none for
            // ":not(*)", which no element can meet. A list or a relation inside the brackets has
            // been refused by Expect.
            return conditions.empty() ? "false()" : fmt::format("not(self::*{})", conditions);
        }
        if (word == "has") return Has();
        if (word == "nth-child") return Nth(Before("*"));
        if (word == "nth-last-child") return Nth(After("*"));
        // The "-of-type" selectors need an element name before them.
        if (name.empty()) Refuse();
        if (word == "first-of-type") return First(name);
        if (word == "last-of-type") return Last(name);
        if (word == "nth-of-type") return Nth(Before(name));
        if (word == "nth-last-of-type") return Nth(After(name));
        Refuse();
    }

    // "(2n+1)", "(odd)", "(3)": those with a number of the form a*n+b. `others` counts the ones before.
    std::string Nth(const std::string& others) {
        Expect('(');
        std::string formula;
        while (at_ < text_.size() && Next() != ')') {
            // Blanks are dropped, so "2n + 1" is read like "2n+1".
            if (!IsBlank(Next())) formula += Next();
            ++at_;
        }
        Expect(')');
        formula = base::Lower(formula);
        if (formula == "odd") formula = "2n+1";
        if (formula == "even") formula = "2n";
        const auto n = formula.find('n');
        // "2n+1" splits into step 2 and first 1, "-n+3" into -1 and 3, and a plain "3" into 0 and
        // 3.
        const int step = n == formula.npos ? 0 : Number(formula.substr(0, n), true);
        const int first = Number(n == formula.npos ? formula : formula.substr(n + 1), false);
        // Number takes an empty text as 0, so "()" has to be refused here.
        if (n == formula.npos && formula.empty()) Refuse();
        // Handled apart because the formula below would divide by zero.
        if (step == 0) return fmt::format("{}+1={}", others, first);
        // The first half asks for a whole number of steps from the first element, the second for
        // the right direction. With "-n+3", element 2 gives (2-3) div -1 = 1 and matches; element
        // 4 gives -1 and doesn't.
        return fmt::format("({0}+1-({1})) mod {2}=0 and ({0}+1-({1})) div {2}>=0", others, first, step);
    }

    int Number(std::string_view text, bool is_factor) const {
        // Nothing before the "n" means once, nothing after it means no offset: "n" is 1*n+0.
        if (text.empty() || text == "+") return is_factor ? 1 : 0;
        if (text == "-" && is_factor) return -1;
        // std::from_chars takes a minus sign but no plus.
        if (text.starts_with('+')) text.remove_prefix(1);
        int number = 0;
        const auto [end, failure] = std::from_chars(text.data(), text.data() + text.size(), number);
        // The whole text must be used up, so "3x" is refused, as is a number too large for an int.
        if (failure != std::errc() || end != text.data() + text.size()) Refuse();
        return number;
    }

    // A backslash escapes the next character.
    // Of an element or attribute.
    std::string NameInPage() { return names_ == CssNames::Small ? base::Lower(Name()) : Name(); }

    std::string Name() {
        std::string name;
        for (; at_ < text_.size(); ++at_) {
            // An escaped character is taken whatever it is: "a\.b" is the name "a.b", not a class
            // after "a".
            if (text_[at_] == '\\' && at_ + 1 < text_.size()) ++at_;
            else if (!IsName(text_[at_])) break;
            name += text_[at_];
        }
        if (name.empty()) Refuse();
        return name;
    }

    std::string Text() {
        const char quote = Next();
        // A value without quotes follows the rules of a name, so "1.5" needs quotes.
        if (quote != '"' && quote != '\'') return Name();
        std::string text;
        for (++at_; at_ < text_.size() && text_[at_] != quote; ++at_) {
            if (text_[at_] == '\\' && at_ + 1 < text_.size()) ++at_;
            text += text_[at_];
        }
        // Fails when the text ends before the closing quote.
        Expect(quote);
        return text;
    }

    // Doesn't own the text, so the selector must outlive the Reader.
    const std::string_view text_;
    const CssNames names_;
    std::size_t at_ = 0;
};

}  // namespace

std::string XPathOfCss(std::string_view selector, CssNames names) { return Reader(selector, names).Selectors(); }

// Uses the kind of quote that the text doesn't contain, and joins pieces only if it has both.
std::string XPathText(std::string_view text) {
    if (text.find('\'') == text.npos) return fmt::format("'{}'", text);
    if (text.find('"') == text.npos) return fmt::format("\"{}\"", text);
    // XPath strings have no escapes.
    std::string parts = "concat(''";
    // Each piece is quoted with the sign it doesn't begin with, so it takes at least one character
    // and the loop ends. The text a'b"c becomes concat('','a',"'b",'"c'); the empty string in
    // front lets each piece start with a comma.
    while (!text.empty()) {
        const char quote = text[0] == '\'' ? '"' : '\'';
        const auto end = std::min(text.find(quote), text.size());
        parts += fmt::format(",{0}{1}{0}", quote, text.substr(0, end));
        text.remove_prefix(end);
    }
    return parts + ")";
}

}  // namespace nodes
