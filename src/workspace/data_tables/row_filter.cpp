/*
 * Turns conditions on rows, read from JSON, into a SQL "where" clause with bound values.
 * CheckRowFilter and BuildFilterSql look up the column and test its operator in the same way, but
 * the first throws where the second leaves the condition out. Condition then writes the SQL for
 * one filter and adds its values to the shared RowSelection. Values match placeholders by position
 * alone, so both must grow in the same order. Texts made on the way stay in the deque `made`,
 * whose elements keep their place as it grows, because the values refer to them.
 */
#include "workspace/data_tables/row_filter.h"

#include <fmt/format.h>

#include <algorithm>
#include <optional>

#include "base/reason.h"
#include "base/text/characters.h"
#include "base/text/values.h"
#include "engine/number.h"
#include "workspace/data_tables/cells.h"
#include "workspace/data_tables/row_table.h"

namespace workspace {
namespace {

struct Comparison {
    std::string_view word;
    std::string_view sql;
};
constexpr Comparison kComparisons[] = {{"gt", ">"},   {"lt", "<"},     {"gte", ">="},
                                       {"lte", "<="}, {"equals", "="}, {"not_equals", "!="}};

// Null for a word that is no plain comparison, so callers can use the result as a yes or no.
const Comparison* FindComparison(std::string_view word) {
    const auto found = std::ranges::find(kComparisons, word, &Comparison::word);
    return found == std::end(kComparisons) ? nullptr : found;
}

// What a condition compares.
struct Operand {
    std::string fixed;  // the name of one that every table has
    DataTableColumn column;

    // Condition relies on this test: its last branch uses the result of FindComparison without
    // looking for null. A word newly let in here needs a branch there or an entry in kComparisons.
    bool Takes(std::string_view word) const {
        if (word == "is_null" || word == "is_not_null") return true;
        switch (column.Type()) {
            case ColumnType::String:
                return word == "equals" || word == "not_equals" || word == "contains" || word == "is_empty" ||
                       word == "is_not_empty";
            case ColumnType::Boolean: return word == "is_true" || word == "is_false";
            case ColumnType::Number:
            case ColumnType::Datetime: return word == "between" || FindComparison(word);
        }
        return false;
    }
};

// The fixed names go first, so they win over a described column of the same name. They get a
// description too, so that type checks and ToCell treat them like other columns.
std::optional<Operand> FindOperand(std::string_view key, const std::vector<DataTableColumn>& columns) {
    if (key == "id") return Operand{"id", {"id", NameOf(ColumnType::Number)}};
    if (key == "createdAt") return Operand{"created_at", {"createdAt", NameOf(ColumnType::Datetime)}};
    if (key == "updatedAt") return Operand{"updated_at", {"updatedAt", NameOf(ColumnType::Datetime)}};
    const auto column = std::ranges::find(columns, key, &DataTableColumn::name);
    if (column == columns.end()) return std::nullopt;
    // The empty name makes Condition ask the table for the column's quoted name.
    return Operand{"", *column};
}

bool TakesValue(std::string_view word) { return word == "between" || word == "contains" || FindComparison(word); }

// Whether a time that ToCell takes names a day and no time on it.
bool IsDay(std::string_view text) { return text.find(':') == text.npos && !engine::ToNumber(base::Trim(text)); }

// "2026-03-02 00:00:00" for "2026-03-02T00:00:00-03:00".
std::string ClockOf(std::string_view time) {
    // The first 19 characters are the date and the time. With "Z" in place of the offset,
    // UtcSeconds has nothing to shift.
    constexpr std::size_t kSeconds = std::string_view("2026-03-02T00:00:00").size();
    return UtcSeconds(std::string(time.substr(0, kSeconds)) + 'Z');
}

// The first or the last second of the day that `utc` begins.
std::string SecondOfDay(std::string utc, bool last) {
    constexpr std::string_view kLast = "23:59:59";
    // Overwrites the last eight characters, so `utc` must end in a time: "2026-03-02 00:00:00"
    // becomes "2026-03-02 23:59:59".
    return last ? utc.replace(utc.size() - kLast.size(), kLast.size(), kLast) : utc;
}

// The operator must be one that the operand takes. Values are added in the order of the
// placeholders in the text returned.
std::string Condition(const Operand& operand, const RowFilter& filter, const RowTable& table, RowSelection& selection) {
    const std::string column = operand.fixed.empty() ? table.NameOf(operand.column) : operand.fixed;
    const std::string& word = filter.operator_;
    if (word == "is_null") return column + " is null";
    if (word == "is_not_null") return column + " is not null";
    if (word == "is_true") return column + "=1";
    // An unset cell counts as false. The brackets are needed because BuildFilterSql joins
    // conditions with "and", which binds tighter than "or".
    if (word == "is_false") return fmt::format("({0}=0 or {0} is null)", column);
    if (word == "is_empty") return fmt::format("({0}='' or {0} is null)", column);
    // For a null cell this comparison is null, so it is left out without a test of its own.
    if (word == "is_not_empty") return column + "!=''";
    if (word == "contains") {
        // For a long text, "like" takes far longer.
        const std::string& text = selection.made.emplace_back(base::Composed(base::WithoutLineBreak(filter.value)));
        // Counts bytes after composing, as the text will be bound. On SQLite the limit is npos, so
        // nothing is refused there.
        if (text.size() > table.MaxSearched()) {
            const std::string max = std::to_string(table.MaxSearched());
            base::ThrowInvalid(fmt::format("\"contains\" takes at most {} bytes on MySQL", max),
                               base::OnPages("error.too_many_bytes").With("field", "keyword").With("max", max));
        }
        selection.values.emplace_back(text);
        return fmt::format("instr(lower({}),lower(?))>0", column);
    }
    const ColumnType type = operand.column.Type();
    if (type == ColumnType::String && !base::Trim(filter.value).empty()) {
        // What a script has printed equals what it looks like, in the condition and in the cell.
        for (const char* ending : {"", "\n"})
            selection.values.emplace_back(std::string_view(
                selection.made.emplace_back(std::string(base::WithoutLineBreak(filter.value)) + ending)));
        // "done" is bound as "done" and "done\n". A null cell meets neither form, not even "not
        // in".
        return column + (word == "equals" ? " in (?,?)" : " not in (?,?)");
    }
    // No cell equals a value that its column can't have, nor one that is missing, and none is greater or smaller.
    const bool is_time = HoldsTimes(type);
    const bool as_shown = is_time && filter.asShown;
    // With asShown, each bound has two placeholders, so `bind` must add two values: first the
    // reading of the clock, then the UTC time.
    const std::string bound = as_shown ? fmt::format("case when {} like '%Z' then ? else ? end", column) : "?";
    const std::size_t others = selection.values.size();
    // `to_end`: of a day without a time, the comparison includes the whole of it.
    const auto bind = [&](std::string_view value, bool to_end) -> const storage::Bound& {
        std::string& made = selection.made.emplace_back();
        storage::Bound cell;
        storage::Bound by_clock;
        try {
            cell = ToCell(operand.column, value, made);
            if (const auto* time = std::get_if<std::string_view>(&cell); time && is_time) {
                // This must come before the next assignment to `made`, since `time` may refer to
                // the text in it.
                if (as_shown) by_clock = std::string_view(selection.made.emplace_back(ClockOf(*time)));
                cell = std::string_view(made = SecondOfDay(UtcSeconds(*time), to_end && IsDay(value)));
            }
        } catch (const base::Failure&) {
            // Then it equals nothing.
        }
        if (as_shown) selection.values.push_back(by_clock);
        // The reference holds only until another value is added, as the vector may then move.
        return selection.values.emplace_back(cell);
    };
    const std::string cell = is_time ? table.UtcOf(column) : column;
    const bool is_equality = word == "equals" || word == "not_equals";
    // "gt" and "lte" take the end of a day: "gt" with "2026-03-02" binds "2026-03-02 23:59:59", so
    // matches start on March 3. "lt" and "gte" take its first second.
    const bool is_missing = std::holds_alternative<std::monostate>(bind(filter.value, word == "gt" || word == "lte"));
    if (word == "not_equals" && is_missing) {
        // "!=" with null would match no row, while each cell that has a value differs from a
        // missing one. The new condition has no placeholder, so what `bind` added, one value or
        // two, must go.
        selection.values.resize(others);
        return column + " is not null";
    }
    std::string condition;
    const bool is_day = is_time && is_equality && IsDay(filter.value);
    // A day equals any second in it: "equals" with "2026-03-02" becomes "between" 00:00:00 and
    // 23:59:59 of that day, and "not_equals" the reverse.
    if (word == "between" || is_day) {
        bind(is_day ? filter.value : filter.value2, true);
        condition = fmt::format("{}{} between {} and {}", cell, word == "not_equals" ? " not" : "", bound, bound);
    } else {
        condition = fmt::format("{}{}{}", cell, FindComparison(word)->sql, bound);
    }
    switch (type) {
        // SQLite sorts texts above numbers, so "gt" would also find a text that strayed into the
        // column. Equality doesn't depend on that order.
        case ColumnType::Number: return is_equality ? condition : condition + " and " + table.HoldsNumber(column);
        case ColumnType::String:
        case ColumnType::Boolean:
        case ColumnType::Datetime: break;
    }
    return condition;
}

// Null, arrays and objects become an empty text, and true becomes "true".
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
        // Only a JSON true counts, not the text "true" or a 1.
        const json::Value* const as_shown = item.get_object().if_contains("asShown");
        filters.push_back({text("column"), text("operator"), text("value"), text("value2"),
                           as_shown && as_shown->is_bool() && as_shown->get_bool()});
    }
    return filters;
}

bool LacksValue(const RowFilter& filter) {
    const auto is_blank = [](std::string_view text) { return base::Trim(text).empty(); };
    return filter == RowFilter() || (TakesValue(filter.operator_) && is_blank(filter.value)) ||
           (filter.operator_ == "between" && is_blank(filter.value2));
}

void CheckRowFilter(const RowFilter& filter, const std::vector<DataTableColumn>& columns) {
    if (filter == RowFilter()) return;
    const auto operand = FindOperand(filter.column, columns);
    if (!operand) RefuseUnknownColumn(filter.column);
    if (!operand->Takes(filter.operator_))
        base::ThrowInvalid(fmt::format("column '{}' is of the type {}, which has no operator '{}'", filter.column,
                                       operand->column.type, filter.operator_),
                           base::Because("comparison").With("value", filter.column));
    // ToCell is called only for what it throws; its result is dropped.
    std::string made;
    const bool is_between = filter.operator_ == "between";
    if (is_between || FindComparison(filter.operator_)) ToCell(operand->column, filter.value, made);
    if (is_between) ToCell(operand->column, filter.value2, made);
}

RowSelection BuildFilterSql(const std::vector<RowFilter>& filters, const std::vector<DataTableColumn>& columns,
                            const RowTable& table) {
    RowSelection selection;
    for (const RowFilter& filter : filters) {
        const auto operand = FindOperand(filter.column, columns);
        if (!operand || !operand->Takes(filter.operator_)) continue;
        selection.sql += (selection.sql.empty() ? " where " : " and ") + Condition(*operand, filter, table, selection);
    }
    // A copy's values would still refer to the texts of the original, whereas a move keeps them in
    // place.
    return selection;
}

}  // namespace workspace
