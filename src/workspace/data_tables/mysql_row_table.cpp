/*
 * Implements RowTable for a MySQL database, where the SQL name of a column is kept apart from the
 * name that people see. The constructor reads these pairs from the table's description into a map,
 * statements look up the SQL names there, and Describe writes the pairs back as JSON. What changes
 * the table's shape goes through the TableChange of a write, which gives the turn and the names of
 * new columns; a read has none and ends in a logic_error there. The free functions give the column
 * types, make the object, and tell whether a table is there.
 */
#include <fmt/format.h>

#include <algorithm>
#include <map>

#include "base/reason.h"
#include "workspace/data_tables/row_table.h"
#include "workspace/data_tables/table_change.h"

namespace workspace {
namespace {

// InnoDB takes 1017 columns and 64 indexes, and has room for 8126 bytes in a row. Of a long text, 40 bytes count there.
constexpr std::size_t kMaxColumns = 1000;
constexpr std::size_t kMaxUnique = 63;
// With the sizes below, this makes 7900 / 42 = 188 texts or 7900 / 8 = 987 numbers, the two
// figures that RequireRoom gives in its message.
constexpr std::size_t kMaxBytes = 7900;
constexpr std::size_t kBytesOfText = 42;
constexpr std::size_t kBytesOfDigest = 32;  // of a text in a unique column
constexpr std::size_t kBytesOfNumber = 8;

// The columns have names of their own, which the table's description keeps.
class InMysql final : public RowTable {
public:
    InMysql(storage::Connection& connection, const DataTable& table, TableChange* change)
        : RowTable(connection, table), change_(change) {
        for (MysqlColumn& column : MysqlColumn::Of(table)) sql_names_[column.name] = std::move(column.sqlName);
    }

    // Throws std::out_of_range for a column that isn't in the map, so a new column has to pass
    // AddColumns before a statement can name it.
    std::string NameOf(const DataTableColumn& column) const override { return sql_names_.at(column.name); }

    // `cell` is an SQL expression, not a value. Its first 19 characters are the local time, from
    // which the offset at its end is subtracted: "2026-03-02T14:30:00+02:00" gives "2026-03-02
    // 12:30:00". "-05:00" keeps its minus, so that subtracting it adds five hours.
    std::string UtcOf(std::string_view cell) const override {
        return fmt::format(
            "date_format(subtime(cast(left({0},19) as datetime), "
            "case when right({0},1)='Z' then '00:00' else replace(right({0},6),'+','') end), '%Y-%m-%d %H:%i:%s')",
            cell);
    }
    std::string HoldsNumber(std::string_view cell) const override { return fmt::format("{} is not null", cell); }
    // MySQL compares the text at every place of a cell.
    std::size_t MaxSearched() const override { return 10'000; }

    // MySQL says "Duplicate entry ... for key '<table>.<column>_unique'", MariaDB leaves out the table.
    std::string TakenColumn(const storage::DuplicateKey& error) const override {
        // The quote or point before the name is part of the comparison: without it, the key of a
        // column "a_b" would also fit a column "b".
        const std::string& cause = error.Cause();
        for (const auto& [name, sql_name] : sql_names_)
            if (cause.ends_with(fmt::format("'{}_unique'", sql_name)) ||
                cause.ends_with(fmt::format(".{}_unique'", sql_name)))
                return name;
        return "id";
    }

    void RequireRoom(const std::vector<DataTableColumn>& columns) const override {
        std::size_t bytes = 0;
        for (const DataTableColumn& column : columns) {
            bytes += IsLongText(column) ? kBytesOfText : kBytesOfNumber;
            if (IsLongText(column) && column.unique) bytes += kBytesOfDigest;
        }
        const auto unique = static_cast<std::size_t>(std::ranges::count_if(columns, &DataTableColumn::unique));
        if (unique > kMaxUnique)
            base::ThrowInternal(fmt::format("a table has at most {} unique columns", kMaxUnique),
                                base::OnPages("data_tables.many_unique").With("max", std::to_string(kMaxUnique)));
        // A unique column counts twice here: 940 columns, 61 of them unique, make 1001 and are
        // refused even where their bytes fit.
        if (columns.size() + unique <= kMaxColumns && bytes <= kMaxBytes) return;
        const std::string texts = std::to_string(kMaxBytes / kBytesOfText);
        const std::string numbers = std::to_string(kMaxBytes / kBytesOfNumber);
        base::ThrowInternal(
            fmt::format("the table has too many columns: MySQL has room for {} texts and dates, or {} numbers", texts,
                        numbers),
            base::OnPages("data_tables.too_wide").With("texts", texts).With("numbers", numbers));
    }

    void TakeTurn() override { Change().RequireTurn(); }
    void Create() override { TakeTurn(); }
    void Drop() override { TakeTurn(); }

    void AddColumns(const std::vector<DataTableColumn>& columns, std::size_t added) override {
        // The lacking columns are the last ones of the whole list, and their new names are matched
        // to them by place.
        const std::vector<DataTableColumn> lacking(columns.end() - static_cast<std::ptrdiff_t>(added), columns.end());
        const std::vector<std::string> names = Change().TakeColumns(lacking);
        for (std::size_t at = 0; at < added; ++at) sql_names_[lacking[at].name] = names[at];
    }
    void DropColumn(const DataTableColumn& column, const std::vector<DataTableColumn>& /*columns*/) override {
        // The turn comes first, so that the map still has the column if taking it throws.
        TakeTurn();
        sql_names_.erase(column.name);
    }

    std::string Describe(const std::vector<DataTableColumn>& columns) const override {
        std::vector<MysqlColumn> described;
        for (const DataTableColumn& column : columns) described.push_back({column, sql_names_.at(column.name)});
        return json::Text(json::ToValue(described));
    }

private:
    TableChange& Change() const {
        if (!change_) throw std::logic_error("only a write changes a table's columns");
        return *change_;
    }

    TableChange* const change_;
    std::map<std::string, std::string> sql_names_;
};

}  // namespace

// Dates are held as text, which is why UtcOf has to take them apart as strings.
std::string_view MysqlType(ColumnType type) {
    switch (type) {
        case ColumnType::Number: return "double";
        case ColumnType::Boolean: return "bigint";
        case ColumnType::String:
        case ColumnType::Datetime: return "longtext";
    }
    return {};
}

std::unique_ptr<RowTable> MysqlRowTable(storage::Connection& connection, const DataTable& table, TableChange* change) {
    return std::make_unique<InMysql>(connection, table, change);
}

bool HoldRowTable(storage::Connection& connection, const std::string& uid) {
    if (connection.IsSqlite()) return true;
    // It comes from outside, and MySQL refuses other names in ways of their own.
    constexpr std::size_t kMaxLength = 32;
    const auto is_usual = [](char sign) {
        return (sign >= '0' && sign <= '9') || (sign >= 'a' && sign <= 'z') || (sign >= 'A' && sign <= 'Z') ||
               sign == '_' || sign == '-';
    };
    if (uid.size() > kMaxLength || !std::ranges::all_of(uid, is_usual)) return false;
    try {
        // Whether the table exists shows in the error, not in the rows, so an empty table counts
        // as held. Other errors go on to the caller.
        connection.Run(fmt::format("select 1 from {} limit 1", QuotedName("dt_" + uid)), {});
        return true;
    } catch (const storage::NoSuchTable&) {
        return false;
    }
}

}  // namespace workspace
