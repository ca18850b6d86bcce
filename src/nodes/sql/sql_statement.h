#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

namespace nodes::sql {

enum class Dialect : std::uint8_t { Mysql, Postgres, SqlServer };

// A piece of a statement as its author wrote it: his own text, or the value of an expression.
struct Piece {
    std::string text;
    bool isValue = false;
};

// What goes to the database: places for values, and beside it the values.
struct Statement {
    std::string text;
    std::vector<std::string> values;
};

inline constexpr const char* kOnlyValues =
    "an expression stands for a value, never for a name or another part of the statement";

// Nobody's value ever becomes a part of the statement. One within quotes makes the whole text between them one value:
// '%{{name}}%'. Only a number of rows, which can't be bound everywhere, is written out, once it is one. Throws Error
// where no value may stand.
Statement Bind(const std::vector<Piece>& pieces, Dialect dialect);

// How many rows a "select" asks for. Throws Error when it doesn't say.
std::int64_t RowLimit(const std::string& text, Dialect dialect);

}  // namespace nodes::sql
