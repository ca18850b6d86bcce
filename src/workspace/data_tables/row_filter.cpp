#include <fmt/format.h>

#include <algorithm>

#include "storage/connection.h"
#include "workspace/data_tables/data_table.h"

namespace workspace {
namespace {

// What a condition compares, and how its values are bound.
struct Operand {
    std::string column;  // quoted
    std::string type;

    bool IsTime() const { return type == "datetime"; }
    // SQLite reads both sides as times, whatever their zone and layout.
    std::string Compared() const { return IsTime() ? "datetime(" + column + ")" : column; }
    std::string Placeholder() const { return IsTime() ? "datetime(?)" : "?"; }
};

struct Comparison {
    std::string_view word;
    std::string_view sql;
};
constexpr Comparison kComparisons[] = {{"gt", ">"},   {"lt", "<"},     {"gte", ">="},
                                       {"lte", "<="}, {"equals", "="}, {"not_equals", "!="}};

std::optional<Operand> FindOperand(const std::string& key, const std::vector<DataTableColumn>& columns) {
    if (key == "id") return Operand{"id", "number"};
    if (key == "createdAt") return Operand{"created_at", "datetime"};
    if (key == "updatedAt") return Operand{"updated_at", "datetime"};
    const auto column = std::ranges::find(columns, key, &DataTableColumn::name);
    if (column == columns.end()) return std::nullopt;
    return Operand{QuotedName(column->name), column->type};
}

bool IsComparable(const Operand& operand) { return operand.type == "number" || operand.IsTime(); }

// "" when the column's type doesn't take the operator.
std::string Condition(const Operand& operand, const RowFilter& filter, std::vector<std::string>& values) {
    const std::string& column = operand.column;
    const std::string& word = filter.operator_;
    if (word == "is_null") return column + " is null";
    if (word == "is_not_null") return column + " is not null";

    if (operand.type == "boolean") {
        if (word == "is_true") return fmt::format("({0}='1' or {0}='true')", column);
        if (word == "is_false") return fmt::format("({0}='0' or {0}='false' or {0}='' or {0} is null)", column);
        return {};
    }
    if (operand.type == "string") {
        if (word == "is_empty") return fmt::format("({0}='' or {0} is null)", column);
        if (word == "is_not_empty") return fmt::format("({0}!='' and {0} is not null)", column);
        if (word == "contains") {
            values.push_back(storage::Containing(filter.value));
            return column + " like ? escape '!'";
        }
    }
    if (word == "between" && IsComparable(operand)) {
        values.insert(values.end(), {filter.value, filter.value2});
        return fmt::format("{0} between {1} and {1}", operand.Compared(), operand.Placeholder());
    }
    const auto comparison = std::ranges::find(kComparisons, word, &Comparison::word);
    if (comparison == std::end(kComparisons)) return {};
    const bool by_size = word.starts_with("gt") || word.starts_with("lt");
    if (by_size && !IsComparable(operand)) return {};
    values.push_back(filter.value);
    std::string condition = operand.Compared() + std::string(comparison->sql) + operand.Placeholder();
    // For SQLite every text, such as that of an empty cell, is greater than every number.
    if (by_size && operand.type == "number") condition += fmt::format(" and typeof({})<>'text'", column);
    return condition;
}

std::string TextOf(const json::Value& value) {
    if (value.is_string()) return std::string(value.get_string());
    return value.is_null() || value.is_structured() ? std::string() : json::Text(value);
}

}  // namespace

std::vector<RowFilter> ReadRowFilters(const json::Value& list) {
    std::vector<RowFilter> filters;
    if (!list.is_array()) return filters;
    for (const json::Value& item : list.get_array()) {
        if (!item.is_object()) continue;
        const auto text = [&](std::string_view key) {
            const json::Value* value = item.get_object().if_contains(key);
            return value ? TextOf(*value) : std::string();
        };
        filters.push_back({text("column"), text("operator"), text("value"), text("value2")});
    }
    return filters;
}

RowSelection BuildFilterSql(const std::vector<RowFilter>& filters, const std::vector<DataTableColumn>& columns) {
    RowSelection selection;
    for (const RowFilter& filter : filters) {
        const auto operand = FindOperand(filter.column, columns);
        const std::string condition = operand ? Condition(*operand, filter, selection.values) : std::string();
        if (!condition.empty()) selection.sql += (selection.sql.empty() ? " where " : " and ") + condition;
    }
    return selection;
}

}  // namespace workspace
