/*
 * Turns SQL that is mixed with values into a statement with placeholders and a separate list of
 * bound values. `Bind` hands the pieces in order to one `Binder`, which copies the author's text
 * and remembers across pieces whether it stands in code, quotes or a comment. A value in code
 * becomes a placeholder at once. One within quotes is gathered with the text around it, and the
 * whole literal is replaced when its quote closes. Open brackets are tracked as well, so that a
 * JSON array inside "in (...)" can become one placeholder per element. `OnlyReads` and `RowLimit`
 * don't use the scanner: they judge raw text by patterns.
 */
#include "nodes/sql/sql_statement.h"

#include <fmt/format.h>
#include <re2/re2.h>

#include <algorithm>
#include <limits>

#include "base/error.h"
#include "base/json/json_structure.h"
#include "base/reason.h"
#include "base/text/values.h"
#include "engine/number.h"
#include "engine/parameters/path.h"
#include "engine/parameters/quoted_text.h"

namespace nodes::sql {
namespace {

// Each byte of a letter beyond ASCII has its high bit set in UTF-8 and counts as part of a word,
// so such names aren't split.
bool IsWord(char c) {
    return (c >= '0' && c <= '9') || (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z') || c == '_' || c == '$' ||
           (c & 0x80);
}

// Scans the author's SQL only as far as needed to know whether a value is in code, in quotes or in a comment.
class Binder {
public:
    explicit Binder(Dialect dialect) : dialect_(dialect) {}

    void Add(Piece& piece) {
        if (piece.IsValue()) Value(piece.text, piece.kind);
        else Text(piece.text);
    }
    // An open quote matters only if it holds a value: that value is in `literal_` alone and would
    // be lost without a word. Other unclosed quotes are left to the database. The statement is
    // moved out, so a binder serves once.
    Statement Finish() {
        if (place_ == Where::Quotes && holds_value_) base::ThrowInvalid("the statement ends within quotes");
        return std::move(statement_);
    }

private:
    enum class Where : std::uint8_t { Open, Quotes, Line, Block, Dollars };

    void Text(std::string_view text) {
        // Returning before `after_value_` is cleared keeps two values adjacent when only an empty
        // text lies between them, and `Value` then refuses the second.
        if (text.empty()) return;
        // A letter or digit here would run into the placeholder: "$1" followed by "0" would read
        // as "$10".
        if (after_value_ && (IsWord(text[0]) || text[0] == '.')) base::ThrowInvalid(kOnlyValues);
        after_value_ = false;
        while (!text.empty()) text.remove_prefix(Step(text));
    }

    // Copies the next character, with those that belong to it, and returns their number.
    std::size_t Step(std::string_view rest) {
        // Each branch consumes at least one character, which is what ends the loop in `Text`.
        switch (place_) {
            case Where::Open: return Open(rest);
            case Where::Quotes: return Quoted(rest);
            case Where::Line: return Until(rest, "\n");
            case Where::Block: return Comment(rest);
            case Where::Dollars: return Until(rest, end_);
        }
        return rest.size();
    }

    std::size_t Open(std::string_view rest) {
        const char c = rest[0];
        // This must come before the bracket is copied and noted, because `NextBracket` needs
        // `recent_` to end with the words in front of it.
        if (c == '(') brackets_.push_back(NextBracket());
        if (c == ')' && !brackets_.empty()) brackets_.pop_back();
        if (c == '\'' || c == '"' || c == '`' || (c == '[' && dialect_ == Dialect::SqlServer)) {
            // `Begin` records where the literal starts, so it has to run before the quote is
            // copied below.
            Begin(c);
        } else if ((rest.starts_with("--") && (dialect_ != Dialect::Mysql || rest.size() == 2 || rest[2] <= ' ')) ||
                   (c == '#' && dialect_ == Dialect::Mysql)) {
            // MySQL needs a space or control character behind "--": there, "5--1" is code and
            // subtracts minus one.
            place_ = Where::Line;
            Note(' ');
            return Take(rest, 1);
        } else if (rest.starts_with("/*")) {
            place_ = Where::Block;
            depth_ = 1;
            Note(' ');
            return Take(rest, 2);
        } else if (c == '$' && dialect_ == Dialect::Postgres && !AfterWord()) {
            // A tag is "$$" or "$word$". In "$1 + $2" the characters between the dollar signs
            // include spaces, so this stays code.
            const auto end = rest.find('$', 1);
            if (end != rest.npos &&
                std::all_of(rest.begin() + 1, rest.begin() + static_cast<std::ptrdiff_t>(end), IsWord)) {
                end_ = rest.substr(0, end + 1);
                place_ = Where::Dollars;
                Note(c);
                return Take(rest, end + 1);
            }
        }
        Note(c);
        return Take(rest, 1);
    }

    // Keeps the end of the code as it is without comments and quoted texts.
    void Note(char c) {
        // At 200 characters the older 100 are dropped, so at least the last 100 remain for the
        // patterns without moving the string each time. Runs of white space shrink to one space,
        // which lets `NextBracket` look for a plain "not in ".
        constexpr std::size_t kKept = 100;
        const bool is_space = c >= 0 && c <= ' ';
        if (is_space && recent_.ends_with(' ')) return;
        if (recent_.size() >= 2 * kKept) recent_.erase(0, kKept);
        recent_ += is_space ? ' ' : c;
    }

    enum class List : std::uint8_t {
        None,
        In,
        NotIn,
        PartOfNotIn,  // what an element is made from
    };
    // One entry for each open "(" in code. The innermost, at the back, decides how a list is
    // treated.
    struct Bracket {
        List list = List::None;
        std::size_t start = 0;  // in the statement
        int depth = 0;          // of brackets around an element, as in ((1), (2))
    };

    // Classifies a bracket by what precedes it. Directly behind "in" it opens a list; the pattern
    // rejects "join" and "t.in". Where an element may begin, it only groups and inherits the list,
    // one level deeper: the second bracket of "in ((" has depth 1. Anywhere else it belongs to an
    // expression such as "lower(": within "in" a list there is bound as one value, within "not in"
    // it is refused.
    Bracket NextBracket() const {
        static const re2::RE2 kIn(R"((?i)(?:^|[^\w$.])(not )?in ?$)");
        // The bracket itself isn't copied yet, so one is added to point behind it.
        const std::size_t start = statement_.text.size() + 1;
        std::string negation;
        if (re2::RE2::PartialMatch(recent_, kIn, &negation)) return {negation.empty() ? List::In : List::NotIn, start};
        const List around = ListHere();
        if (IsAtElement()) return {around, start, around == List::None ? 0 : brackets_.back().depth + 1};
        return {around == List::None || around == List::In ? List::None : List::PartOfNotIn, start};
    }

    // The list that is being read. A query in its place has rules of its own.
    List ListHere() const {
        static const re2::RE2 kQuery(R"((?is)^(?:\s|/\*.*?\*/|(?:--|#)[^\n]*\n)*(?:select|with|table)\b)");
        if (brackets_.empty() || brackets_.back().list == List::None) return List::None;
        const auto text = std::string_view(statement_.text).substr(brackets_.back().start);
        return re2::RE2::PartialMatch(text, kQuery) ? List::None : brackets_.back().list;
    }

    // Whether an element of a list begins here.
    bool IsAtElement() const {
        // Of a quoted text only the opening quote is noted, so a comma inside quotes can't pass
        // for one between elements.
        const std::string_view code = base::Trim(recent_);
        return code.ends_with('(') || code.ends_with(',');
    }

    // Only MySQL has no nested comments.
    std::size_t Comment(std::string_view rest) {
        if (rest.starts_with("/*") && dialect_ != Dialect::Mysql) ++depth_;
        else if (rest.starts_with("*/")) --depth_;
        else return Take(rest, 1);
        return depth_ == 0 ? Leave(rest, 2) : Take(rest, 2);
    }

    void Begin(char quote) {
        place_ = Where::Quotes;
        quote_ = quote == '[' ? ']' : quote;
        start_ = statement_.text.size();
        // Quotes that close without a value never reach `PutLiteral`, so their characters would
        // still be in `literal_` and join this text.
        literal_.End();
        holds_value_ = false;
        // E'...' and N'...' are texts as well; what other letters make of one can't be told.
        const bool has_prefix = AfterWord();
        // Setting this bit turns "E" and "N" into lower case.
        const char prefix = has_prefix ? static_cast<char>(statement_.text.back() | 0x20) : ' ';
        // The prefix is replaced together with the literal, and taken out of `recent_` so that
        // `IsAtElement` sees the bracket or comma before it, as in "in (N'...'".
        if (has_prefix) --start_;
        if (has_prefix && !recent_.empty()) recent_.pop_back();
        is_element_ = IsAtElement();
        holds_list_ = false;
        // The prefix must be a single letter: "date'" ends in "e" too, but the "t" before it rules
        // it out.
        const bool is_text =
            !has_prefix || ((prefix == 'e' || prefix == 'n') && (start_ == 0 || !IsWord(statement_.text[start_ - 1])));
        has_code_ = false;
        // Other quotes enclose names, which can't be bound. Double quotes hold text only in MySQL.
        takes_values_ = is_text && (quote == '\'' || (quote == '"' && dialect_ == Dialect::Mysql));
        escapes_ = takes_values_ && (dialect_ == Dialect::Mysql || (dialect_ == Dialect::Postgres && prefix == 'e'));
    }

    // The author's characters go both into the statement, as written, and into `literal_`,
    // unescaped. If the quotes close without a value, the written form simply stays.
    std::size_t Quoted(std::string_view rest) {
        if (escapes_ && rest[0] == '\\' && rest.size() > 1) {
            for (const char c : Unescape(rest[1])) literal_.Add(c);
            return Take(rest, 2);
        }
        if (rest[0] != quote_) {
            literal_.Add(rest[0]);
        } else if (rest.size() > 1 && rest[1] == quote_) {
            // A doubled quote stands for one: 'it''s' gives "it's".
            literal_.Add(quote_);
            return Take(rest, 2);
        } else {
            place_ = Where::Open;
            if (holds_value_) {
                // Cutting back to `start_` removes the raw literal, and leaves the code ending
                // just before it, where the patterns of `PutLiteral` look for a type or a "limit".
                statement_.text.resize(start_);
                PutLiteral();
                // Without the space, "'...'and" would become "$1and".
                if (rest.size() > 1 && IsWord(rest[1])) statement_.text += ' ';
                return 1;
            }
        }
        return Take(rest, 1);
    }

    std::string Unescape(char c) {
        switch (c) {
            case 'n': return "\n";
            case 'r': return "\r";
            case 't': return "\t";
            case 'b': return "\b";
            default: break;
        }
        if (dialect_ == Dialect::Postgres) {
            // Numeric escapes aren't decoded here, only remembered. `PutLiteral` refuses them, and
            // it runs only when the text holds a value.
            has_code_ = has_code_ || std::string_view("xuU01234567").find(c) != std::string_view::npos;
            return {c == 'f' ? '\f' : c};
        }
        switch (c) {
            case '0': return std::string(1, '\0');
            case 'Z': return "\x1a";
            // These mean something to "like".
            case '%':
            case '_': return std::string("\\") + c;
            default: return {c};
        }
    }

    // If the end isn't in this piece, all of it is taken and the place stays the same for the next
    // piece.
    std::size_t Until(std::string_view rest, std::string_view end) {
        const auto found = rest.find(end);
        return found == rest.npos ? Take(rest, rest.size()) : Leave(rest, found + end.size());
    }

    std::size_t Leave(std::string_view rest, std::size_t count) {
        place_ = Where::Open;
        // Computed before `Take` adds the end mark, so `Code` begins right behind it.
        open_since_ = statement_.text.size() + count;
        return Take(rest, count);
    }

    std::size_t Take(std::string_view rest, std::size_t count) {
        statement_.text += rest.substr(0, count);
        return count;
    }

    bool AfterWord() const { return !statement_.text.empty() && IsWord(statement_.text.back()); }

    void Value(std::string& value, Piece::Kind kind) {
        switch (place_) {
            // The value is dropped. A placeholder within a comment wouldn't count for the
            // database, and the bound values would no longer match.
            case Where::Line:
            case Where::Block: return;
            case Where::Dollars: base::ThrowInvalid(kOnlyValues);
            case Where::Quotes:
                if (!takes_values_) base::ThrowInvalid(kOnlyValues);
                literal_.AddValue(value);
                holds_value_ = true;
                holds_list_ = holds_list_ || IsListInList(value);
                holds_null_ = kind == Piece::Kind::Null;
                return;
            case Where::Open: break;
        }
        // The database would accept a bound value here, and sort by a constant.
        static const re2::RE2 kOrder(R"((?i)\bby\s+$)");
        // Names and parts of names can't be bound, so a value may not touch a word, a dot or
        // another value.
        if (AfterWord() || after_value_ || statement_.text.ends_with('.') || re2::RE2::PartialMatch(Code(), kOrder))
            base::ThrowInvalid(kOnlyValues);
        // A list that `PutElements` declines is bound whole, as its JSON text.
        if (kind != Piece::Kind::Value) PutValue(value, true);
        else if (!IsListInList(value) || !PutElements(value, IsAtElement())) PutValue(value, false);
        Note('?');
        after_value_ = true;
    }

    bool IsListInList(const std::string& text) const {
        if (ListHere() == List::None) return false;
        const auto value = json::ParseStructure(text);
        return value && value->is_array();
    }

    // False where the text with the list is one value. Behind "not in", that would concern all rows.
    bool PutElements(const std::string& text, bool is_element) {
        constexpr const char* kUnclear =
            "a list behind \"not in\" must stand there by itself, and hold nothing but texts and numbers";
        const List place = ListHere();
        const bool excludes = place != List::In;
        if (place == List::PartOfNotIn || (excludes && !is_element)) base::ThrowInvalid(kUnclear);
        if (!is_element) return false;
        // Parsing can't fail here: `is_element` is true only for a lone value, and `IsListInList`
        // has already read that as an array.
        const json::Value value = *json::ParseStructure(text);
        const json::Array& list = value.get_array();
        if (excludes && list.empty())
            base::ThrowInvalid("the list behind \"not in\" is empty, so the statement would concern all rows");
        if (excludes && std::ranges::any_of(list, [](const auto& element) { return element.is_structured(); }))
            base::ThrowInvalid(kUnclear);
        // "in ()" is a syntax error, while "in (null)" matches no row, as an empty list should.
        if (list.empty()) PutValue({}, true);
        const auto depth = static_cast<std::size_t>(brackets_.back().depth);
        for (const json::Value& element : list) {
            // Brackets around the value are repeated for each element: "in ((" with [1, 2] and
            // depth 1 gives "in (($1), ($2))" in PostgreSQL. Comparing addresses instead of
            // contents keeps the separator between equal elements.
            if (&element != &list.front()) statement_.text += std::string(depth, ')') + ", " + std::string(depth, '(');
            PutValue(engine::TextOf(element), element.is_null());
        }
        return true;
    }

    // In date '2026-01-02' only the author's own text may follow the type's name.
    void PutLiteral() {
        static const re2::RE2 kMysqlType(R"((?i)\b(?:date|time|timestamp)\s+$)");
        static const re2::RE2 kPostgresType(R"((?i)\b((?:date|time|timestamp|timestamptz|interval|uuid|jsonb?)\s+)$)");
        if (has_code_) base::ThrowInvalid("a text with an expression in it can't give letters by their numbers");
        const bool is_one_value = literal_.IsOneValue();
        const bool is_null = holds_null_ && is_one_value;
        const std::string literal = literal_.End(dialect_ == Dialect::Postgres);
        if (holds_list_ && PutElements(literal, is_one_value && is_element_)) return;
        std::string type;
        if (dialect_ == Dialect::Postgres && re2::RE2::PartialMatch(Code(), kPostgresType, &type)) {
            // PostgreSQL accepts no placeholder behind a type's name, so "date '...'" becomes
            // "cast($1 as date)".
            statement_.text.resize(statement_.text.size() - type.size());
            statement_.text += fmt::format("cast({} as {})", PlaceOf(literal, is_null), base::Trim(type));
        } else if (dialect_ == Dialect::Mysql && re2::RE2::PartialMatch(Code(), kMysqlType)) {
            // The brackets make the type's name a function call: "date (?)".
            statement_.text += "(" + PlaceOf(literal, is_null) + ")";
        } else {
            PutValue(literal, is_null);
        }
    }

    bool IsNumberOfRows() const {
        // The second alternative finds the number behind the comma in "limit 10, 20". It also
        // works when the first number came from a value, since `PutValue` has written that as
        // digits.
        static const re2::RE2 kBefore(R"((?i)(?:\b(?:limit|offset|top|next|first)[\s(]+|\blimit\s+\d+\s*,\s*)$)");
        return re2::RE2::PartialMatch(Code(), kBefore);
    }

    void PutValue(const std::string& value, bool is_null) {
        if (!IsNumberOfRows()) {
            statement_.text += PlaceOf(value, is_null);
            return;
        }
        // Values are bound as texts, which don't fit a number of rows. So the number is written
        // into the SQL itself, printed from the parsed integer and never copied from the input.
        const auto number = engine::ToInteger(value);
        if (!number || *number < 0) base::ThrowInvalid("the number of rows must be a whole number");
        statement_.text += std::to_string(*number);
    }

    // Adds the value to the bound values, and returns its placeholder. Null needs none.
    std::string PlaceOf(const std::string& value, bool is_null) {
        // The caller must add the placeholder before asking for another: "?" is matched to its
        // value by order alone, and "$1" by the position in `values`.
        if (is_null) return "null";
        statement_.values.push_back(value);
        return dialect_ == Dialect::Postgres ? fmt::format("${}", statement_.values.size()) : "?";
    }

    std::string_view Code() const { return std::string_view(statement_.text).substr(open_since_); }

    const Dialect dialect_;
    Statement statement_;
    Where place_ = Where::Open;
    bool after_value_ = false;
    std::size_t open_since_ = 0;     // the end of the last comment, whose words mean nothing
    int depth_ = 0;                  // of comments within each other
    std::vector<Bracket> brackets_;  // that are open
    std::string recent_;             // what `Note` keeps
    std::string end_;                // the closing tag of a dollar-quoted string

    // The text within quotes that is being read.
    char quote_ = 0;
    // Start of the literal in the statement, including a prefix such as N.
    std::size_t start_ = 0;
    engine::QuotedText literal_;
    bool holds_value_ = false;
    bool holds_null_ = false;  // its last value is null
    bool holds_list_ = false;  // one of its values is a list
    bool is_element_ = false;  // it may be an element of a list
    bool takes_values_ = false;
    bool escapes_ = false;
    bool has_code_ = false;  // a character is given by a numeric escape
};

}  // namespace

Statement Bind(std::vector<Piece> pieces, Dialect dialect) {
    Binder binder(dialect);
    for (Piece& piece : pieces) binder.Add(piece);
    return binder.Finish();
}

// Errs towards false: a leading comment, a query that starts with "with", or the word "delete" in
// the author's quoted text is enough. Whole words count, so "updated_at" doesn't, and the contents
// of values are ignored. "into" covers "select ... into", which creates a table.
bool OnlyReads(const std::vector<Piece>& pieces) {
    static const re2::RE2 kSelect(R"((?i)^\s*select\b)");
    static const re2::RE2 kWrites(R"((?i)\b(?:delete|update|insert|merge|truncate|into|exec|execute|call)\b)");
    return !pieces.empty() && re2::RE2::PartialMatch(pieces[0].text, kSelect) &&
           std::ranges::none_of(pieces, [](const Piece& piece) {
               return piece.kind == Piece::Kind::Code && re2::RE2::PartialMatch(piece.text, kWrites);
           });
}

std::int64_t RowLimit(const std::string& text, Dialect dialect) {
    static const re2::RE2 kLimit(R"((?i)limit\s+(\d+)(?:\s*,\s*(\d+))?)");
    // The empty group gives each pattern two groups, because RE2 reports no match when asked for
    // more groups than there are. `second` then stays empty.
    static const re2::RE2 kTop(R"((?i)\btop[\s(]+(\d+)())");
    static const re2::RE2 kFetch(R"((?i)\bfetch\s+(?:next|first)[\s(]+(\d+)())");
    static const re2::RE2 kFetchOne(R"((?i)\bfetch\s+(?:next|first)\s+row\b)");
    std::string first;
    std::string second;
    // SQL Server writes "top" where the others write "limit"; "fetch" is tried for each dialect.
    // Digits too large for the integer type count as its maximum.
    for (const re2::RE2* pattern : {dialect == Dialect::SqlServer ? &kTop : &kLimit, &kFetch})
        // "limit 100, 20" leaves out 100 rows and asks for 20.
        if (re2::RE2::PartialMatch(text, *pattern, &first, &second))
            return engine::ToInteger(second.empty() ? first : second)
                .value_or(std::numeric_limits<std::int64_t>::max());
    // "fetch first row only" names no number and means one row.
    if (re2::RE2::PartialMatch(text, kFetchOne)) return 1;
    base::ThrowInvalid("no limit found in sql statement", base::Because("limit").At("sql"));
}

}  // namespace nodes::sql
