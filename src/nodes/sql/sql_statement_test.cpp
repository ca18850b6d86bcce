/*
 * Checks how statements with expressions become SQL with bound values, without a database. The
 * helper Bound cuts a template at its double braces into pieces, passes them to Bind, and puts the
 * statement with its values, or the error's message, into one string that the first test compares
 * with a table. The second test takes shared escaping cases through the workflows' own template
 * parser instead, and the last two call RowLimit and OnlyReads directly.
 */
#include "nodes/sql/sql_statement.h"

#include <fmt/ranges.h>
#include <gtest/gtest.h>

#include <algorithm>

#include "base/error.h"
#include "engine/parameters/escaping_cases.h"
#include "workflows/document/expression.h"

namespace nodes::sql {
namespace {

// Each expression stands for its own text: {{it's}} has the value "it's", {{null}} is null, and {{missing}} leads
// nowhere.
std::string Bound(std::string_view text, Dialect dialect = Dialect::Mysql) {
    std::vector<Piece> pieces;
    // Code and value take turns, beginning with code. So "{{x}}" gives an empty code piece and
    // then the value "x", and "{{x}}{{y}}" has an empty code piece between its values.
    for (bool is_value = false; !text.empty(); is_value = !is_value) {
        // Without another brace, find gives npos, and the minimum makes the rest of the text the
        // last piece.
        const auto end = std::min(text.find(is_value ? "}}" : "{{"), text.size());
        const std::string piece(text.substr(0, end));
        using Kind = Piece::Kind;
        // Null keeps the text "null", which is why '{{null}}{{null}}' is bound as "nullnull",
        // whereas Missing has an empty text, so that '{{missing}}x' gives "x".
        pieces.push_back({piece == "missing" ? "" : piece, !is_value            ? Kind::Code
                                                           : piece == "null"    ? Kind::Null
                                                           : piece == "missing" ? Kind::Missing
                                                                                : Kind::Value});
        // The last piece has no braces behind it: end + 2 would go past the end there, which
        // remove_prefix doesn't allow.
        text.remove_prefix(std::min(end + 2, text.size()));
    }
    try {
        const Statement statement = Bind(pieces, dialect);
        // The arrow stands there even when nothing is bound, so an expected text such as "limit 5
        // <- " ends with a blank.
        return fmt::format("{} <- {}", statement.text, fmt::join(statement.values, "|"));
    } catch (const base::Error& error) {
        // A refusal comes back as a plain text, so that the same table can hold results and
        // errors.
        return error.what();
    }
}

// Some texts recur with another dialect because they are read differently there: a backslash
// before a quote keeps the literal open in MySQL but not in a plain Postgres one, and comments
// nest in SQL Server but not in MySQL.
TEST(SqlStatementTest, ValuesNeverBecomePartOfTheStatement) {
    constexpr std::string_view kUnclear =
        "a list behind \"not in\" must stand there by itself, and hold nothing but texts and numbers";
    // A list gives one placeholder for each element, but a null in it is written out: "(1, {{[2,
    // null]}})" becomes "(1, ?, null)" with only 2 bound. An expression within a comment vanishes
    // together with its value.
    const struct {
        std::string_view text, bound;
        Dialect dialect = Dialect::Mysql;
    } cases[] = {
        {"select 'a''b' -- it's\n, \"c\" /* ' */ limit 1", "select 'a''b' -- it's\n, \"c\" /* ' */ limit 1 <- "},
        {"a={{x}} and b = '{{it's}}'", "a=? and b = ? <- x|it's"},
        {"like '%{{x}}%' or c='d'", "like ? or c='d' <- %x%"},
        {"a=$1 and b={{x}} or '{{y}} {{z}}'", "a=$1 and b=$1 or $2 <- x|y z", Dialect::Postgres},
        {"'it''s {{x}}'", "? <- it's x"},
        {R"('a\'{{x}}\n')", "? <- a'x\n"},
        {R"('100\% {{x}}')", R"(? <- 100\% x)"},
        {R"('a\' || {{x}})", R"('a\' || $1 <- x)", Dialect::Postgres},
        {R"(E'a\'{{x}}')", "$1 <- a'x", Dialect::Postgres},
        {"N'{{x}}'", "? <- x", Dialect::SqlServer},
        {"\"{{x}}\"", "? <- x"},
        {"a -- {{x}}\n= {{y}} # {{x}}", "a -- \n= ? #  <- y"},
        {"a--1 = {{x}}", "a--1 = ? <- x"},
        {"/* {{x}} */ {{y}}", "/*  */ ? <- y"},
        {"limit {{5}} offset {{10}}", "limit 5 offset 10 <- "},
        {"limit 10, {{5}}", "limit 10, 5 <- "},
        {"select top ({{5}}) a", "select top (5) a <- ", Dialect::SqlServer},
        {"limit {{5 union select}}", "the number of rows must be a whole number"},
        {"limit '{{5}}'", "limit 5 <- "},
        {"limit {{null}}", "the number of rows must be a whole number"},
        {"values ({{null}}, {{x}})", "values (null, ?) <- x"},
        {"values ('{{null}}', '{{null}}{{null}}', ' {{null}}', '{{}}')", "values (null, ?, ?, ?) <- nullnull| null|"},
        {"a < date '{{null}}'", "a < cast(null as date) <- ", Dialect::Postgres},
        {"a < date '{{null}}' or a like '{{null}}'", "a < date (null) or a like null <- "},
        {"-- the first\n{{x}}, /* the date */ '{{y}}'", "-- the first\n?, /* the date */ ? <- x|y"},
        {"/* /* */ {{x}} */ {{y}}", "/* /* */  */ ? <- y", Dialect::SqlServer},
        {"/* /* */ {{x}}", "/* /* */ ? <- x"},
        {"a > Interval '{{5}} days'", "a > cast($1 as Interval) <- 5 days", Dialect::Postgres},
        {R"(E'\u00e4{{x}}')", "a text with an expression in it can't give letters by their numbers", Dialect::Postgres},
        {"id > {{missing}} and a = '{{missing}}' and b = '{{missing}}x'", "id > null and a = ? and b = ? <- |x"},
        {R"(a not in ({{["Ada", "it's"]}}) and b IN (1, {{[2, null]}}))",
         "a not in (?, ?) and b IN (1, ?, null) <- Ada|it's|2"},
        {"a in ({{[]}}) or b in ( {{[1}} )", "a in (null) or b in ( ? ) <- [1"},
        {"a Not\n IN ({{[]}})", "the list behind \"not in\" is empty, so the statement would concern all rows"},
        {"a in (lower({{[1]}}), '{{[1, 2]}}', '{{[1]}}x') or min({{[]}})",
         "a in (lower(?), ?, ?, ?) or min(?) <- [1]|1|2|[1]x|[]"},
        {"a not in ('{{[1, 2]}}')", "a not in (?, ?) <- 1|2"},
        {"a not in (N'{{[1, 2]}}')", "a not in (?, ?) <- 1|2", Dialect::SqlServer},
        {"a not in ((0), ({{[1, 2]}}))", "a not in ((0), (?), (?)) <- 1|2"},
        {"a not /* b */ in -- c\n ( /* d */ {{[1, 2]}})", "a not /* b */ in -- c\n ( /* d */ ?, ?) <- 1|2"},
        {"/* not in */ ({{[1]}}) -- not in (\n, {{[1]}}", "/* not in */ (?) -- not in (\n, ? <- [1]|[1]"},
        {"a not in (select b from json_table({{[1]}}, '$') where c = '{{[]}}')",
         "a not in (select b from json_table(?, '$') where c = ?) <- [1]|[]"},
        {"a not in (lower({{[1]}}))", kUnclear},
        {"a not in ('{{[1]}}, {{2}}')", kUnclear},
        {"a not in ({{[[1]]}})", kUnclear},
        {"a in ({{[1]}}) and b = {{[1]}}", "a in ($1) and b = $2 <- 1|[1]", Dialect::Postgres},
        {"limit {{-5}}", "the number of rows must be a whole number"},
    };
    for (const auto& [text, bound, dialect] : cases) EXPECT_EQ(Bound(text, dialect), bound) << text;

    // Here the expression would be a name or part of one, or stands within a dollar-quoted body or
    // a prefixed literal like x'...'. Double quotes make a name in Postgres, while the table above
    // has them hold a text in MySQL. In the "$a$" case, the inner "$$" must not end the body.
    const std::pair<std::string_view, Dialect> refused[] = {
        {"order by {{x}}", Dialect::Mysql},         {"from my_{{x}}", Dialect::Mysql},
        {"from {{x}}_table", Dialect::Mysql},       {"from crm.{{x}}", Dialect::Mysql},
        {"from {{x}}.t", Dialect::Mysql},           {"from {{x}}{{y}}", Dialect::Mysql},
        {"from `{{x}}`", Dialect::Mysql},           {"from \"{{x}}\"", Dialect::Postgres},
        {"from [{{x}}]", Dialect::SqlServer},       {"do $$ {{x}} $$", Dialect::Postgres},
        {"do $a$ $$ {{x}} $a$", Dialect::Postgres}, {"x'{{x}}'", Dialect::Mysql},
    };
    for (const auto& [text, dialect] : refused) EXPECT_EQ(Bound(text, dialect), kOnlyValues) << text;
    EXPECT_EQ(Bound("select '{{x}}"), "the statement ends within quotes");
}

TEST(SqlStatementTest, BoundJsonStaysJson) {
    // Each case's value takes the place of every expression in its template.
    for (const auto& [text, value, result, is_refused] : engine::EscapingCases("sql")) {
        std::vector<Piece> pieces;
        for (const auto& piece : workflows::ParseTemplate(text).pieces)
            pieces.push_back(piece.isExpression ? Piece{value, Piece::Kind::Value} : Piece{piece.text});
        // Comparing with a vector of one element also checks that the literal has become a single
        // value, however many pieces it had.
        EXPECT_EQ(Bind(pieces, Dialect::Postgres).values, std::vector{result}) << text;
    }
}

TEST(SqlStatementTest, LimitsAreFound) {
    EXPECT_EQ(RowLimit("select a LIMIT\n 1000", Dialect::Mysql), 1000);
    // With two numbers after "limit", the first is the offset and the second is the count.
    EXPECT_EQ(RowLimit("select a limit 0, 5000000", Dialect::Mysql), 5'000'000);
    EXPECT_EQ(RowLimit("select a limit 20 offset 5000", Dialect::Postgres), 20);
    EXPECT_EQ(RowLimit("select top 7 a", Dialect::SqlServer), 7);
    EXPECT_EQ(RowLimit("select a offset 0 rows fetch next 8 rows only", Dialect::SqlServer), 8);
    EXPECT_EQ(RowLimit("select a FETCH first (9) rows only", Dialect::Postgres), 9);
    // A "fetch" without a number asks for one row.
    EXPECT_EQ(RowLimit("select a fetch next row only", Dialect::Mysql), 1);
    // The number doesn't fit into 64 bits. It must still come out as a large one, not wrap round
    // to a value that would pass as a small limit.
    EXPECT_GT(RowLimit("select a limit 99999999999999999999999", Dialect::Mysql), 1000);
    EXPECT_THROW(RowLimit("select a", Dialect::Mysql), base::Error);
    // SQL Server has no "limit", so there the statement counts as one that doesn't say how many
    // rows it wants.
    EXPECT_THROW(RowLimit("select a limit 5", Dialect::SqlServer), base::Error);
}

TEST(SqlStatementTest, OnlyQueriesBeginWithAnEmptyText) {
    // "updated_at" and "deleted" only contain the words of changing statements and must not count
    // as such. A second statement behind a semicolon does count, and so does "select ... into",
    // which creates a table.
    const std::pair<const char*, bool> cases[] = {
        {"select updated_at from t where id > ", true},
        {"Select * from deleted where id > ", true},
        {"delete from t where id > ", false},
        {"select 1; delete from t where id > ", false},
        {"select * into copy from t where id > ", false},
    };
    for (const auto& [text, reads] : cases)
        EXPECT_EQ(OnlyReads({{text}, {.kind = Piece::Kind::Missing}, {" limit 10"}}), reads) << text;
}

}  // namespace
}  // namespace nodes::sql
