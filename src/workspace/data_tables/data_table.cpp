/*
 * Ties the type of a column to the name under which it is stored, knows which names a table keeps
 * for itself, and lays out the SQL table of the descriptions. The enumeration and kTypeNames match
 * by position alone, so a new type has to take the same place in both.
 */
#include "workspace/data_tables/data_table.h"

#include <fmt/format.h>

#include <algorithm>

#include "base/reason.h"
#include "base/text/values.h"

namespace workspace {
namespace {

// In the order of ColumnType.
constexpr std::string_view kTypeNames[] = {"string", "number", "boolean", "datetime"};

}  // namespace

storage::Layout DataTable::Table() {
    return {.table = "data_table_meta",
            .lengths = {{"project", 100}, {"user", 100}, {"uid", 32}},
            .indexed = {"project"},
            .indexes = {storage::Unique("data_table_meta_uniq", {"uid"})}};
}

std::string NameOf(ColumnType type) { return std::string(kTypeNames[static_cast<std::size_t>(type)]); }

bool HoldsTimes(ColumnType type) {
    switch (type) {
        case ColumnType::Datetime: return true;
        case ColumnType::String:
        case ColumnType::Number:
        case ColumnType::Boolean: return false;
    }
    return false;
}

ColumnType DataTableColumn::Type() const {
    const auto* const name = std::ranges::find(kTypeNames, type);
    // The distance from the beginning is the value of the type: "boolean" stands at index 2, which
    // is ColumnType::Boolean.
    return name == std::end(kTypeNames) ? ColumnType::String : static_cast<ColumnType>(name - kTypeNames);
}

bool IsDataTableType(std::string_view type) { return std::ranges::find(kTypeNames, type) != std::end(kTypeNames); }

bool IsReservedColumn(std::string_view name) { return base::SameIgnoringCase(name, "id") || IsKeptTime(name); }

bool IsKeptTime(std::string_view name) {
    // The last two are how they are called in answers.
    constexpr std::string_view kTimes[] = {"created_at", "updated_at", "createdAt", "updatedAt"};
    // Letter case doesn't count, so "Created_At" and "CREATEDAT" are both taken.
    return std::ranges::any_of(kTimes, [&](std::string_view time) { return base::SameIgnoringCase(name, time); });
}

void RefuseUnknownColumn(std::string_view name) {
    base::ThrowInternal(fmt::format("the table has no column '{}'", name),
                        base::Because("unknown_column").With("value", name).OnPages("data_tables.column_gone"));
}

std::string QuotedName(std::string_view name) {
    std::string quoted = "`";
    // A backtick within the name is doubled, as it would end the name otherwise: a`b becomes
    // `a``b`.
    for (const char character : name) quoted.append(character == '`' ? 2 : 1, character);
    return quoted + '`';
}

}  // namespace workspace
