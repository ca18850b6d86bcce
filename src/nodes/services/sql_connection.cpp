/*
 * Collects result rows under a memory limit and words the errors that the database connections
 * share.
 */
#include "nodes/services/sql_connection.h"

#include <fmt/format.h>

#include "http/client.h"

namespace nodes::sql {

// Must come before the first Add of each row: it returns to the first column.
void Rows::Begin() {
    column_ = 0;
    rows_.emplace_back(json::Object());
}

void Rows::Add(std::string_view value) {
    const std::string& column = columns_[column_++];
    // The name counts for every value, because each row's object repeats it.
    bytes_ += column.size() + value.size();
    if (bytes_ > http::kMostAnswerBytes)
        throw base::Error(base::codes::kInternal,
                          fmt::format("the rows take more than {} MiB", http::kMostAnswerBytes >> 20));
    // Of two columns with the same name, the later value stays.
    rows_.back().get_object()[column] = value;
}

void Fail(std::string words, bool is_syntax, const Statement& statement) {
    // The hint is added only when a value could have caused the syntax error.
    if (is_syntax && !statement.values.empty()) words.append(" (").append(kOnlyValues).append(")");
    throw base::Error(base::codes::kInternal, std::move(words));
}

void FailLate(const Access& access) {
    throw base::Error(base::codes::kInternal,
                      access.stop.stop_requested()
                          ? "the statement was canceled"
                          : fmt::format("no answer from the database within {} s", access.timeout.count()));
}

}  // namespace nodes::sql
