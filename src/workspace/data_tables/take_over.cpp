#include "workspace/data_tables/take_over.h"

#include <fmt/format.h>

#include <algorithm>
#include <string>
#include <utility>
#include <vector>

#include "base/reason.h"
#include "engine/number.h"
#include "storage/database.h"
#include "workspace/data_tables/cells.h"
#include "workspace/data_tables/data_table.h"

namespace workspace {
namespace {

bool HasTable(storage::Connection& connection, const std::string& name) {
    return connection.Value<std::int64_t>("select 1 from sqlite_master where type='table' and name=?", name)
        .has_value();
}

// Another program's catalogue counts no rows, and its times have offsets and are therefore longer or, at the least, not
// as long as ours.
void TakeOverCatalogue(storage::Connection& connection) {
    struct Foreign {
        std::int64_t id;
        std::string uid;
        base::Time createAt;
        base::Time updateAt;
    };
    std::vector<Foreign> tables;
    for (const auto rows = connection.Run("select id, uid, create_at, update_at from data_table_meta "
                                          "where length(create_at)<>?",
                                          {{std::int64_t(base::TimeText(base::Now()).size())}});
         rows->Next();)
        tables.push_back({rows->Integer(0), rows->Text(1), TimeOfCell(rows->Text(2)), TimeOfCell(rows->Text(3))});
    for (const Foreign& table : tables) {
        const std::string name = "dt_" + table.uid;
        const auto count = HasTable(connection, name)
                               ? connection.Value<std::int64_t>("select count(*) from " + QuotedName(name))
                               : std::nullopt;
        connection.Execute("update data_table_meta set row_count=?, create_at=?, update_at=? where id=?",
                           count.value_or(0), table.createAt, table.updateAt, table.id);
    }
}

// What a cell is to hold instead, by the id of its row.
using Texts = std::vector<std::pair<std::int64_t, std::string>>;

// SQLite reads about one decimal in three thousand as the number next to it, which no comparison with the decimal
// finds.
Texts MisreadDecimals(storage::Connection& connection, const std::string& table, const std::string& column) {
    std::vector<std::pair<std::int64_t, double>> doubtful;
    for (const auto rows = connection.Run(
             fmt::format("select id, {0} from {1} where typeof({0})='real' and {0}<>round({0})", column, table), {});
         rows->Next();)
        if (engine::ToNumber(fmt::format("{:.15g}", rows->Real(1))) != rows->Real(1))
            doubtful.emplace_back(rows->Integer(0), rows->Real(1));
    Texts misread;
    for (const auto& [id, number] : doubtful)
        if (std::string text = fmt::format("{:.15g}", number);
            connection.Value<double>("select cast(? as real)", text) == number)
            misread.emplace_back(id, std::move(text));
    return misread;
}

// Cells were once stored as they came: empty texts for no value, "t" for yes, times that no comparison finds. One that
// fits its column in no way stays, so that people see it.
void CheckCells(storage::Connection& connection, const std::string& table, const DataTableColumn& column) {
    const std::string name = QuotedName(column.name);
    std::string is_doubtful = fmt::format("typeof({})='text'", name);
    Texts texts;
    switch (column.Type()) {
        case ColumnType::String: return;
        case ColumnType::Number: texts = MisreadDecimals(connection, table, name); break;
        case ColumnType::Boolean: break;
        case ColumnType::Datetime:
            is_doubtful = fmt::format("(datetime({0}) is null or typeof({0})<>'text')", name);
            break;
    }
    connection.Execute(fmt::format("update {0} set {1}=null where typeof({1})='text' and trim({1})=''", table, name));
    for (const auto rows = connection.Run(
             fmt::format("select id, {0} from {1} where {0} is not null and {2}", name, table, is_doubtful), {});
         rows->Next();)
        texts.emplace_back(rows->Integer(0), rows->Text(1));

    const std::string change = fmt::format("update {} set {}=? where id=?", table, name);
    std::string made;
    for (const auto& [id, text] : texts) try {
            connection.Change(change, std::vector<storage::Bound>{ToCell(column, text, made), id});
        } catch (const base::Failure&) {
        } catch (const storage::DuplicateKey&) {
        }
}

}  // namespace

void TakeOverDataTables(storage::Connection& connection) {
    TakeOverCatalogue(connection);
    for (const DataTable& table : connection.Select<DataTable>("where cells_checked=0")) {
        const std::string name = "dt_" + table.uid;
        // A catalogue may name columns, and tables, that another program has failed to add.
        const auto present = connection.List<std::string>("select name from pragma_table_info(?)", name);
        for (const DataTableColumn& column : table.Columns())
            if (std::ranges::find(present, column.name) != present.end())
                CheckCells(connection, QuotedName(name), column);
        connection.Execute("update data_table_meta set cells_checked=1 where id=?", table.id);
    }
}

}  // namespace workspace
