/*
 * Joins a record's layout and columns into a Table and builds its select and insert texts.
 * MakeTable sets the lengths before it checks the indexes, because unique indexes are judged by
 * them, and a layout whose lengths or indexes name an unknown column throws. WithSuffix changes
 * the name that the texts contain, so it builds them again. CheckIndexNames works on the whole
 * list, since a clash between tables can't be seen from one.
 */
#include "storage/record.h"

#include <fmt/format.h>

#include <algorithm>
#include <set>
#include <stdexcept>

namespace storage {
namespace {

// InnoDB's longest index entry is 3072 bytes, and a character takes up to four.
constexpr int kMaxUniqueLength = 768;

// The reference is into the table itself, so MakeTable can set a length through it.
Column& ColumnOf(Table& table, std::string_view name) {
    const auto found = std::ranges::find(table.columns, name, &Column::name);
    if (found == table.columns.end())
        throw std::logic_error(fmt::format("table {} has no column \"{}\"", table.name, name));
    return *found;
}

void CheckIndex(Table& table, const Index& index) {
    int characters = 0;
    for (const std::string& name : index.columns) {
        const Column& column = ColumnOf(table, name);
        // The lookup above has already refused unknown names; lengths matter only for texts in a
        // unique index.
        if (column.type != Type::Text || !index.unique) continue;
        characters += column.length;
        // The sum runs over the index's text columns: two of 500 characters pass 768 at the second
        // one.
        if (column.length == 0 || characters > kMaxUniqueLength)
            throw std::logic_error(fmt::format("table {}: unique index {} needs a (shorter) length for column \"{}\"",
                                               table.name, index.name, name));
    }
}

std::string ColumnList(const Table& table) {
    std::string list;
    for (const Column& column : table.columns) list += fmt::format("{}`{}`", list.empty() ? "" : ",", column.name);
    return list;
}

void MakeStatements(Table& table) {
    const std::string list = ColumnList(table);
    // Needs at least one column. Three columns give five commas, and replacing those at 0, 2 and 4
    // leaves "?,?,?".
    std::string marks(table.columns.size() * 2 - 1, ',');
    for (std::size_t at = 0; at < marks.size(); at += 2) marks[at] = '?';
    table.selectSql = fmt::format("select {} from `{}` ", list, table.name);
    table.insertSql = fmt::format("insert into `{}` ({}) values ({})", table.name, list, marks);
}

}  // namespace

Table MakeTable(Layout layout, std::vector<Column> columns) {
    Table table{.name = std::move(layout.table),
                .columns = std::move(columns),
                .indexes = std::move(layout.indexes),
                .fullText = std::move(layout.fullText),
                .uniqueIds = layout.uniqueIds};
    // Overwrites whatever the caller has set: an integer column named id is the key, a text column
    // of that name isn't.
    for (Column& column : table.columns) column.key = column.name == "id" && column.type == Type::Integer;
    for (const Layout::Length& length : layout.lengths) ColumnOf(table, length.column).length = length.characters;
    for (const std::string& column : layout.indexed)
        table.indexes.push_back({.name = table.name + "_" + column, .columns = {column}});
    for (const std::string& column : layout.sparselyIndexed)
        table.indexes.push_back({.name = table.name + "_" + column, .columns = {column}, .sparse = true});
    for (const Index& index : table.indexes) CheckIndex(table, index);
    MakeStatements(table);
    return table;
}

Table WithSuffix(Table table, std::string_view suffix) {
    table.name += suffix;
    // Index names must be unique in the whole database, so the copy can't keep those of the first
    // table.
    for (Index& index : table.indexes) index.name += suffix;
    MakeStatements(table);
    return table;
}

void CheckIndexNames(const std::vector<Table>& tables) {
    std::set<std::string_view> names;
    for (const Table& table : tables)
        for (const Index& index : table.indexes)
            if (!names.insert(index.name).second)
                throw std::logic_error(fmt::format("table {}: another index is named {}", table.name, index.name));
}

}  // namespace storage
