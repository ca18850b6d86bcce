/*
 * Collects rows under the statement that inserts one of them, and passes them on as statements
 * that insert many. Add copies a row and sends its table's rows once there are 64; fewer wait
 * until the caller uses SendAll, or drops them with Clear.
 */
#include "storage/mysql/appended_rows.h"

namespace storage {
namespace {

// The server prepares a statement for each number of rows, so there are few: the multiples of this, and what is less.
constexpr std::size_t kStep = 8;

std::string InsertOf(std::string_view insert_one, std::size_t rows) {
    // The last parenthesis starts the group to repeat, so it must not contain another: "t values
    // (?,?)" becomes "t values (?,?),(?,?)" for two rows.
    const std::string_view values = insert_one.substr(insert_one.rfind('('));
    std::string sql(insert_one);
    sql.reserve(sql.size() + rows * (values.size() + 1));
    for (std::size_t row = 1; row < rows; ++row) (sql += ',') += values;
    return sql;
}

}  // namespace

std::size_t AppendedRows::BytesOf(std::span<const Bound> values) {
    std::size_t bytes = 0;
    for (const Bound& value : values)
        if (const auto* text = std::get_if<std::string_view>(&value)) bytes += text->size();
    return bytes;
}

void AppendedRows::Add(std::string_view sql, std::span<const Bound> values, const Send& send) {
    auto found = tables_.find(sql);
    if (found == tables_.end()) found = tables_.try_emplace(std::string(sql)).first;
    Table& table = found->second;
    table.columns = values.size();
    // A deque doesn't move its strings when it grows, so views into earlier rows stay valid.
    std::string& texts = table.texts.emplace_back();
    // Reserved in full, since a reallocation while appending would leave this row's earlier views
    // dangling.
    texts.reserve(BytesOf(values));
    for (Bound value : values) {
        if (auto* text = std::get_if<std::string_view>(&value)) {
            const std::size_t begin = texts.size();
            texts += *text;
            *text = std::string_view(texts).substr(begin);
        }
        table.values.push_back(value);
    }
    if (table.texts.size() == kMaxInStatement) SendAll(sql, table, send);
}

void AppendedRows::SendAll(const Send& send) {
    for (auto& [insert_one, table] : tables_) SendAll(insert_one, table, send);
}

void AppendedRows::Clear() {
    for (auto& [insert_one, table] : tables_) Clear(table);
}

void AppendedRows::SendAll(std::string_view insert_one, Table& table, const Send& send) {
    for (std::size_t sent = 0; sent < table.texts.size();) {
        const std::size_t left = table.texts.size() - sent;
        // 11 rows go as 8 and 3. With at most 64 rows, only 15 sizes occur: 1 to 7, and 8 to 64 in
        // eights.
        const std::size_t rows = left < kStep ? left : left - left % kStep;
        send(InsertOf(insert_one, rows), std::span(table.values).subspan(sent * table.columns, rows * table.columns));
        sent += rows;
    }
    Clear(table);
}

void AppendedRows::Clear(Table& table) {
    table.values.clear();
    table.texts.clear();
}

}  // namespace storage
