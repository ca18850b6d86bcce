#include "workspace/data_tables/row_filter.h"

#include <fmt/format.h>

#include <algorithm>
#include <optional>

#include "base/reason.h"
#include "workspace/data_tables/cells.h"

namespace workspace {
namespace {

struct Comparison {
    std::string_view word;
    std::string_view sql;
};
constexpr Comparison kComparisons[] = {{"gt", ">"},   {"lt", "<"},     {"gte", ">="},
                                       {"lte", "<="}, {"equals", "="}, {"not_equals", "!="}};

const Comparison* FindComparison(std::string_view word) {
    const auto found = std::ranges::find(kComparisons, word, &Comparison::word);
    return found == std::end(kComparisons) ? nullptr : found;
}

// What a condition compares.
struct Operand {
    std::string sql;  // the quoted name
    DataTableColumn column;

    bool Takes(std::string_view word) const {
        if (word == "is_null" || word == "is_not_null") return true;
        if (column.type == "boolean") return word == "is_true" || word == "is_false";
        if (column.type == "string")
            return word == "equals" || word == "not_equals" || word == "contains" || word == "is_empty" ||
                   word == "is_not_empty";
        return word == "between" || FindComparison(word);
    }
};

// What only SQLite has: the instant of a time, in whatever zone, and whether a cell holds a number. Columns of numbers
// may have texts from other programs among them, and every text is greater than every number.
std::string InstantOf(std::string_view sql) { return fmt::format("datetime({})", sql); }
std::string HoldsNumber(std::string_view column) { return fmt::format("typeof({})<>'text'", column); }

std::optional<Operand> FindOperand(std::string_view key, const std::vector<DataTableColumn>& columns) {
    if (key == "id") return Operand{"id", {"id", "number"}};
    if (key == "createdAt") return Operand{"created_at", {"createdAt", "datetime"}};
    if (key == "updatedAt") return Operand{"updated_at", {"updatedAt", "datetime"}};
    const auto column = std::ranges::find(columns, key, &DataTableColumn::name);
    if (column == columns.end()) return std::nullopt;
    return Operand{QuotedName(column->name), *column};
}

std::string Condition(const Operand& operand, const RowFilter& filter, RowSelection& selection) {
    const std::string& column = operand.sql;
    const std::string& word = filter.operator_;
    if (word == "is_null") return column + " is null";
    if (word == "is_not_null") return column + " is not null";
    if (word == "is_true") return column + "=1";
    if (word == "is_false") return fmt::format("({0}=0 or {0} is null)", column);
    if (word == "is_empty") return fmt::format("({0}='' or {0} is null)", column);
    if (word == "is_not_empty") return column + "!=''";
    if (word == "contains") {
        selection.values.emplace_back(selection.made.emplace_back(storage::Containing(filter.value)));
        return fmt::format("lower({}) like lower(?) escape '!'", column);
    }
    // No cell equals a value that its column can't have, nor one that is missing, and none is greater or smaller.
    const auto bind = [&](std::string_view value) -> const storage::Bound& {
        try {
            return selection.values.emplace_back(ToCell(operand.column, value, selection.made.emplace_back()));
        } catch (const base::Failure&) {
            return selection.values.emplace_back();
        }
    };
    const bool is_time = operand.column.type == "datetime";
    const std::string cell = is_time ? InstantOf(column) : column;
    const std::string value = is_time ? InstantOf("?") : "?";
    const bool is_missing = std::holds_alternative<std::monostate>(bind(filter.value));
    if (word == "not_equals" && is_missing) {
        selection.values.pop_back();
        return column + " is not null";
    }
    std::string condition;
    if (word == "between") {
        bind(filter.value2);
        condition = fmt::format("{0} between {1} and {1}", cell, value);
    } else {
        condition = fmt::format("{}{}{}", cell, FindComparison(word)->sql, value);
    }
    const bool by_size = word != "equals" && word != "not_equals";
    return by_size && operand.column.type == "number" ? condition + " and " + HoldsNumber(column) : condition;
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

void CheckRowFilter(const RowFilter& filter, const std::vector<DataTableColumn>& columns) {
    if (filter == RowFilter()) return;
    const auto operand = FindOperand(filter.column, columns);
    if (!operand) RefuseUnknownColumn(filter.column);
    if (!operand->Takes(filter.operator_))
        base::ThrowInvalid(fmt::format("column '{}' is of the type {}, which has no operator '{}'", filter.column,
                                       operand->column.type, filter.operator_),
                           base::Because("comparison").With("value", filter.column));
    std::string made;
    const bool is_between = filter.operator_ == "between";
    if (is_between || FindComparison(filter.operator_)) ToCell(operand->column, filter.value, made);
    if (is_between) ToCell(operand->column, filter.value2, made);
}

RowSelection BuildFilterSql(const std::vector<RowFilter>& filters, const std::vector<DataTableColumn>& columns) {
    RowSelection selection;
    for (const RowFilter& filter : filters) {
        const auto operand = FindOperand(filter.column, columns);
        if (!operand || !operand->Takes(filter.operator_)) continue;
        selection.sql += (selection.sql.empty() ? " where " : " and ") + Condition(*operand, filter, selection);
    }
    return selection;
}

}  // namespace workspace
