/*
 * Collects the values that a database connection reads into JSON rows, with a bound on the memory
 * they take, and throws the connections' errors.
 */
#include "nodes/sql/sql_connection.h"

#include <fmt/format.h>

#include <map>
#include <set>

#include "http/client/client.h"

namespace nodes::sql {
namespace {

// What a row, and each value in it, takes in memory even when it is empty.
constexpr std::size_t kOverhead = 64;

}  // namespace

// For "id", "id", "id_2" the second tries "id_2", finds it among the given names and becomes
// "id_3"; the third keeps its own.
void Rows::Name(std::vector<std::string> columns) {
    const std::set<std::string> given(columns.begin(), columns.end());
    std::map<std::string, int> counts;
    for (std::string& column : columns) {
        const std::string name = column;
        int& count = counts[name];
        while (++count > 1 && given.contains(column = fmt::format("{}_{}", name, count))) continue;
    }
    columns_ = std::move(columns);
}

void Rows::Begin() {
    Count(0);
    column_ = 0;
    rows_.emplace_back(json::Object());
}

// Values must come in column order, after Begin; one more than there are columns makes at() throw.
void Rows::Add(std::string_view value) {
    const std::string& column = columns_.at(column_++);
    Count(column.size() + value.size());
    rows_.back().get_object()[column] = value;
}

void Rows::Count(std::size_t bytes) {
    // A value of 10 bytes under "id" adds 64 + 2 + 10 = 76 to the sum over all rows.
    bytes_ += kOverhead + bytes;
    if (bytes_ > http::kMaxAnswerBytes) throw Limits::TooMuch();
}

void Fail(std::string words) { throw base::Error(base::codes::kInternal, std::move(words)); }

void Fail(std::string words, bool is_syntax, const Statement& statement) {
    if (is_syntax && !statement.values.empty()) words.append(" (").append(kOnlyValues).append(")");
    Fail(std::move(words));
}

}  // namespace nodes::sql
