#pragma once

#include <deque>
#include <functional>
#include <map>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "storage/connection.h"

namespace storage {

// New rows that the server hasn't got yet. Those of one table travel in their order, many in one statement.
class AppendedRows {
public:
    static constexpr std::size_t kMaxInStatement = 64;

    AppendedRows() = default;
    AppendedRows(const AppendedRows&) = delete;  // values point to texts beside them

    // Runs a statement that inserts some of them.
    using Send = std::function<void(std::string_view sql, std::span<const Bound> values)>;

    // `sql` inserts one row, and ends with its values in parentheses. Texts are copied. Sends the table's rows once
    // they fill a statement.
    void Add(std::string_view sql, std::span<const Bound> values, const Send& send);
    void SendAll(const Send& send);
    void Clear();

    // What a row's texts take.
    static std::size_t BytesOf(std::span<const Bound> values);

private:
    struct Table {
        std::size_t columns = 0;
        std::vector<Bound> values;
        std::deque<std::string> texts;  // of each row
    };

    static void SendAll(std::string_view insert_one, Table& table, const Send& send);
    static void Clear(Table& table);

    std::map<std::string, Table, std::less<>> tables_;  // by the statement that inserts one row
};

}  // namespace storage
