#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

namespace nodes::sql {

enum class Dialect : std::uint8_t { Mysql, Postgres, SqlServer };

// A piece of a statement: literal SQL written by its author, or the value of an expression.
struct Piece {
    enum class Kind : std::uint8_t {
        Code,
        Value,
        Null,
        Missing,  // a value that there isn't: null, but an empty text within quotes
    };
    std::string text;
    Kind kind = Kind::Code;
    bool isOwnOutput = false;  // a value that the node itself has given earlier

    bool IsValue() const { return kind != Kind::Code; }
};

// What goes to the database: SQL with placeholders, and the values to bind.
struct Statement {
    std::string text;
    std::vector<std::string> values;
};

inline constexpr const char* kOnlyValues =
    "an expression stands for a value, never for a name or another part of the statement";

// No value ever becomes part of the SQL text. A value within quotes turns the whole literal into one bound value:
// '%{{name}}%'; in '{"name": "{{name}}"}' the JSON stays valid. Null stays null where it is all that the quotes hold: a
// database takes no '' for a date. A list that stands in "in (...)", with or without quotes, gives its elements. After
// "not in", an empty one would exclude nothing, and so would one that is part of a longer text: both are refused. Only
// a row count, which can't be bound everywhere, is inlined, after a check that it is a number. Throws Error where no
// value is allowed.
Statement Bind(std::vector<Piece> pieces, Dialect dialect);

// Whether a statement is a query, and nothing in it can change rows.
bool OnlyReads(const std::vector<Piece>& pieces);

// How many rows a "select" asks for. Throws Error when it doesn't say.
std::int64_t RowLimit(const std::string& text, Dialect dialect);

}  // namespace nodes::sql
