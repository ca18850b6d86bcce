/*
 * Turns the author's text and the values filled into it into a statement with placeholders and a
 * list of values. Bind feeds the pieces in order to a Binder, which keeps its place from one piece
 * to the next and hands over the result at the end. A value in the open becomes a placeholder, or
 * digits where a number of rows is due; one within a quoted text makes that whole text a value;
 * one in a comment is dropped. Where no placeholder can stand, the statement is refused. RowLimit
 * works apart from this and reads the limit out of a text.
 */
#include "nodes/services/sql_statement.h"

#include <fmt/format.h>
#include <re2/re2.h>

#include <algorithm>
#include <limits>

#include "base/error.h"
#include "engine/number.h"

namespace nodes::sql {
namespace {

[[noreturn]] void Refuse(std::string_view reason) {
    throw base::Error(base::codes::kInvalidParams, std::string(reason));
}

bool IsWord(char c) {
    // The bytes of letters beyond ASCII have the highest bit set and count as part of a word.
    return (c >= '0' && c <= '9') || (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z') || c == '_' || c == '$' ||
           (c & 0x80);
}

// Reads the author's text only as far as it must know whether a value stands in the open, in quotes or in a comment.
class Binder {
public:
    explicit Binder(Dialect dialect) : dialect_(dialect) {}

    void Add(const Piece& piece) {
        if (piece.isValue) Value(piece.text);
        else Text(piece.text);
    }
    Statement Finish() {
        // Without a value inside, the text went over as written, and an open quote is left to the
        // database.
        if (place_ == Where::Quotes && holds_value_) Refuse("the statement ends within quotes");
        return std::move(statement_);
    }

private:
    enum class Where : std::uint8_t { Open, Quotes, Line, Block, Dollars };

    void Text(std::string_view text) {
        // An empty text must not clear after_value_, or two values with nothing between them would
        // pass.
        if (text.empty()) return;
        // A text "2" right after the placeholder $1 would make it $12.
        if (after_value_ && (IsWord(text[0]) || text[0] == '.')) Refuse(kOnlyValues);
        after_value_ = false;
        while (!text.empty()) text.remove_prefix(Step(text));
    }

    // Takes the next sign over, with those that belong to it, and returns their number.
    std::size_t Step(std::string_view rest) {
        switch (place_) {
            case Where::Open: return Open(rest);
            case Where::Quotes: return Quoted(rest);
            case Where::Line: return Until(rest, "\n");
            case Where::Block: return Until(rest, "*/");
            case Where::Dollars: return Until(rest, end_);
        }
        return rest.size();
    }

    std::size_t Open(std::string_view rest) {
        const char c = rest[0];
        if (c == '\'' || c == '"' || c == '`' || (c == '[' && dialect_ == Dialect::SqlServer)) {
            Begin(c);
        } else if ((rest.starts_with("--") && (dialect_ != Dialect::Mysql || rest.size() == 2 || rest[2] <= ' ')) ||
                   (c == '#' && dialect_ == Dialect::Mysql)) {
            // MySQL takes "--" for a comment only when a blank or a control sign follows, so
            // "5--1" stays a subtraction there.
            place_ = Where::Line;
        } else if (rest.starts_with("/*")) {
            place_ = Where::Block;
            return Take(rest, 2);
        } else if (c == '$' && dialect_ == Dialect::Postgres && !AfterWord()) {
            const auto end = std::min(rest.find('$', 1), rest.size() - 1);
            if (end > 0 && std::all_of(rest.begin() + 1, rest.begin() + static_cast<std::ptrdiff_t>(end), IsWord)) {
                end_ = rest.substr(0, end + 1);
                place_ = Where::Dollars;
                return Take(rest, end + 1);
            }
        }
        return Take(rest, 1);
    }

    void Begin(char quote) {
        place_ = Where::Quotes;
        quote_ = quote == '[' ? ']' : quote;
        // The quote isn't taken over yet, so this is its index in the text made so far, to which
        // Quoted can cut back. For "select E'" it is 8, then 7 below, so that the E goes too.
        start_ = statement_.text.size();
        literal_.clear();
        holds_value_ = false;
        // E'...' and N'...' are texts as well; what other letters make of one can't be told.
        const bool has_prefix = AfterWord();
        const char prefix = has_prefix ? static_cast<char>(statement_.text.back() | 0x20) : ' ';
        if (has_prefix) --start_;
        const bool is_text =
            !has_prefix || ((prefix == 'e' || prefix == 'n') && (start_ == 0 || !IsWord(statement_.text[start_ - 1])));
        // Double quotes hold a text in MySQL only, elsewhere a name; a name takes no values.
        takes_values_ = is_text && (quote == '\'' || (quote == '"' && dialect_ == Dialect::Mysql));
        escapes_ = takes_values_ && (dialect_ == Dialect::Mysql || (dialect_ == Dialect::Postgres && prefix == 'e'));
    }

    std::size_t Quoted(std::string_view rest) {
        // What is read goes two ways: as written into the statement, and decoded into literal_. If
        // a value came in between, the closing quote cuts the statement back to start_ and puts a
        // placeholder there: 'Hi ', the value Bob and '!' give the one value "Hi Bob!". A quote
        // within the value needs no doubling, as it leaves the text.
        if (escapes_ && rest[0] == '\\' && rest.size() > 1) {
            literal_ += Unescape(rest[1]);
            return Take(rest, 2);
        }
        if (rest[0] != quote_) {
            literal_ += rest[0];
        } else if (rest.size() > 1 && rest[1] == quote_) {
            literal_ += quote_;
            return Take(rest, 2);
        } else {
            place_ = Where::Open;
            if (holds_value_) {
                statement_.text.resize(start_);
                PutValue(std::move(literal_));
                // The closing quote is passed over but not copied, as the opening one is gone.
                return 1;
            }
        }
        return Take(rest, 1);
    }

    std::string Unescape(char c) const {
        switch (c) {
            case 'n': return "\n";
            case 'r': return "\r";
            case 't': return "\t";
            case 'b': return "\b";
            case '0': return std::string(1, '\0');
            case 'Z': return "\x1a";
            // These mean something to "like".
            case '%':
            case '_': return std::string("\\") + c;
            default: return {c};
        }
    }

    std::size_t Until(std::string_view rest, std::string_view end) {
        const auto found = rest.find(end);
        // place_ stays as it is, so a comment can go on beyond the next value.
        if (found == rest.npos) return Take(rest, rest.size());
        place_ = Where::Open;
        return Take(rest, found + end.size());
    }

    std::size_t Take(std::string_view rest, std::size_t count) {
        statement_.text += rest.substr(0, count);
        return count;
    }

    bool AfterWord() const { return !statement_.text.empty() && IsWord(statement_.text.back()); }

    void Value(const std::string& value) {
        switch (place_) {
            case Where::Line:
            // The database doesn't count a placeholder in a comment, and would get one value too
            // many.
            case Where::Block: return;
            case Where::Dollars: Refuse(kOnlyValues);
            case Where::Quotes:
                if (!takes_values_) Refuse(kOnlyValues);
                literal_ += value;
                holds_value_ = true;
                return;
            case Where::Open: break;
        }
        static const re2::RE2 kNumberOfRows(R"((?i)(?:\b(?:limit|offset|top|next|first)[\s(]+|\blimit\s+\d+\s*,\s*)$)");
        // The database would take a value here, and sort by nothing.
        static const re2::RE2 kOrder(R"((?i)\bby\s+$)");
        // After "table_" or "schema." the value would be part of a name, which no placeholder can
        // stand for.
        if (AfterWord() || after_value_ || statement_.text.ends_with('.') ||
            re2::RE2::PartialMatch(statement_.text, kOrder))
            Refuse(kOnlyValues);
        if (re2::RE2::PartialMatch(statement_.text, kNumberOfRows)) {
            const auto number = engine::ToInteger(value);
            if (!number || *number < 0) Refuse("the number of rows must be a whole number");
            // Printed anew from the number that was read, so the value's own text doesn't get in:
            // "limit " with 20 becomes "limit 20".
            statement_.text += std::to_string(*number);
        } else {
            PutValue(value);
        }
        after_value_ = true;
    }

    void PutValue(std::string value) {
        // Added first, as PostgreSQL counts from $1. With "?" only the order ties value and place,
        // which holds since values are met from left to right.
        statement_.values.push_back(std::move(value));
        statement_.text += dialect_ == Dialect::Postgres ? fmt::format("${}", statement_.values.size()) : "?";
    }

    const Dialect dialect_;
    Statement statement_;
    Where place_ = Where::Open;
    bool after_value_ = false;
    std::string end_;  // of a text between dollars

    // The text within quotes that is being read.
    char quote_ = 0;
    std::size_t start_ = 0;
    std::string literal_;
    bool holds_value_ = false;
    bool takes_values_ = false;
    bool escapes_ = false;
};

}  // namespace

Statement Bind(const std::vector<Piece>& pieces, Dialect dialect) {
    Binder binder(dialect);
    for (const Piece& piece : pieces) binder.Add(piece);
    return binder.Finish();
}

std::int64_t RowLimit(const std::string& text, Dialect dialect) {
    static const re2::RE2 kLimit(R"((?i)limit\s+(\d+)(?:\s*,\s*(\d+))?)");
    // The empty group is for second: RE2 fails a match when the pattern has fewer groups than
    // there are arguments.
    static const re2::RE2 kTop(R"((?i)\b(?:top[\s(]+|fetch\s+(?:next|first)\s+)(\d+)())");
    std::string first;
    std::string second;
    if (!re2::RE2::PartialMatch(text, dialect == Dialect::SqlServer ? kTop : kLimit, &first, &second))
        Refuse("no limit found in sql statement");
    // "limit 100, 20" leaves out 100 rows and asks for 20.
    return engine::ToInteger(second.empty() ? first : second).value_or(std::numeric_limits<std::int64_t>::max());
}

}  // namespace nodes::sql
