#include <fmt/format.h>

#include <algorithm>

#include "base/text/values.h"
#include "engine/number.h"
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

bool IsNumber(std::string_view text) { return engine::ToNumber(base::Trim(text)).has_value(); }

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
            return fmt::format("lower({}) like lower(?) escape '!'", column);
        }
    }
    const bool is_between = word == "between";
    const auto comparison = std::ranges::find(kComparisons, word, &Comparison::word);
    if (!is_between && comparison == std::end(kComparisons)) return {};
    const bool by_size = is_between || word.starts_with("gt") || word.starts_with("lt");
    if (by_size && !operand.IsTime() && operand.type != "number") return {};
    // For SQLite every text is greater than every number: that of an empty cell, and that of a missing value.
    const bool only_numbers = by_size && operand.type == "number";
    if (only_numbers && !(IsNumber(filter.value) && (!is_between || IsNumber(filter.value2)))) return "0";

    values.push_back(filter.value);
    if (is_between) {
        values.push_back(filter.value2);
        return fmt::format("{0} between {1} and {1}", operand.Compared(), operand.Placeholder());
    }
    const std::string condition = operand.Compared() + std::string(comparison->sql) + operand.Placeholder();
    return only_numbers ? fmt::format("{} and typeof({})<>'text'", condition, column) : condition;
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
