#include <fmt/format.h>

#include <boost/algorithm/string/replace.hpp>

#include "base/text/values.h"
#include "engine/number.h"
#include "engine/parameters/path.h"
#include "nodes/nodes.h"
#include "workspace/bundle.h"
#include "workspace/data_tables/data_tables.h"

namespace nodes {
namespace {

using workspace::DataTables;
using workspace::OpenDataTable;

// Whole, whatever follows the point. Expressions give texts, so a text of digits counts as the number.
std::optional<std::int64_t> ToInt64(const json::Value& value) {
    constexpr double kTooLarge = 9.2e18;
    if (value.is_int64()) return value.get_int64();
    if (value.is_double() && std::abs(value.get_double()) < kTooLarge)
        return static_cast<std::int64_t>(value.get_double());
    return value.is_string() ? engine::ToInteger(base::Trim(value.get_string())) : std::nullopt;
}

// Says in front of a failure where in a setting it happened.
template <class Work>
auto WithPlace(std::string_view setting, const std::function<std::string()>& place, Work&& work) {
    try {
        return work();
    } catch (const storage::Unavailable&) {
        throw;  // nothing is wrong with the setting, and the database may repeat the transaction
    } catch (const base::Error& error) {
        base::ThrowInternal(fmt::format("{}: {}", place(), error.what()),
                            base::ReasonOf(error, base::Because("other").Quoting(error.what())).At(setting));
    }
}

// Works on a data table of the run's project.
class DataTableApp : public engine::BaseApp {
public:
    DataTableApp(const engine::NodeSetup& setup, DataTables& tables)
        : BaseApp(setup), tables_(tables), uid_(Settings().Trimmed("table_uid")) {
        if (uid_.empty()) Refuse("table_uid is required", base::Because("empty").At("table_uid"));
    }

    engine::Outcome Run() final {
        try {
            return Work();
        } catch (const storage::Unavailable&) {
            throw;  // the run waits for the database, and this step changes nothing twice
        } catch (const base::Error& error) {
            Error(fmt::format("{} {}", error.what(), error.Cause()));
            if (error.Code() == base::codes::kNotExist)
                return Fail("table not found", base::Because("gone").At("table_uid"));
            return Fail(error.what(), base::ReasonOf(error));
        }
    }

protected:
    virtual engine::Outcome Work() = 0;

    const std::string& Project() const { return Execution().Record().project; }

    // What the setting lists, possibly nothing. Expressions give texts, so the text of a list, such as all rows that
    // another node has found, stands for its elements.
    json::Array NeedList(std::string_view key) const {
        const json::Value* const value = Settings().Find(key);
        if (!value || (value->is_string() && base::Trim(value->get_string()).empty()))
            base::ThrowInvalid(fmt::format("{} is required and cannot be empty", key), base::Because("empty").At(key));
        json::Array entries;
        AddEntries(key, *value, entries);
        return entries;
    }

    // What a setting lists that takes objects: rows, or conditions on them.
    std::vector<json::Object> NeedObjects(std::string_view key) const {
        std::vector<json::Object> objects = ToObjects(key, NeedList(key));
        const std::optional<json::Value> with_offsets = WithOffsets(key);
        if (!with_offsets || *with_offsets == *Settings().Find(key)) return objects;
        json::Array entries;
        AddEntries(key, *with_offsets, entries);
        TakeMoments(key, ToObjects(key, std::move(entries)), objects);
        return objects;
    }
    static std::vector<json::Object> ToObjects(std::string_view key, json::Array entries) {
        std::vector<json::Object> objects;
        for (json::Value& entry : entries) {
            if (entry.is_string()) entry = Parsed(key, entry.get_string());
            if (!entry.is_object()) RefuseFormat(key, fmt::format("{}[{}] is no object", key, objects.size()));
            objects.push_back(std::move(entry.get_object()));
        }
        return objects;
    }

    // Rows of the setting "rows", without the cells that are blank only since an inserted value is missing.
    std::vector<json::Object> WithoutMissing(std::vector<json::Object> rows) const {
        constexpr std::string_view kMark = "\uFFFF";  // stands for no character, so no value holds it
        const auto is_missing = [&](const json::Value& cell) {
            const std::string text(cell.is_string() ? std::string_view(cell.get_string()) : std::string_view());
            const std::string rest = boost::replace_all_copy(text, kMark, "");
            return rest.size() < text.size() && base::Trim(rest).empty();
        };
        const std::optional<json::Value> marked = WithMissingMarked("rows", kMark);
        if (!marked || *marked == *Settings().Find("rows")) return rows;
        json::Array entries;
        AddEntries("rows", *marked, entries);
        const std::vector<json::Object> marked_rows = ToObjects("rows", std::move(entries));
        for (std::size_t at = 0; at < std::min(rows.size(), marked_rows.size()); ++at)
            for (const auto& [column, cell] : marked_rows[at])
                if (is_missing(cell)) rows[at].stable_erase(column);
        return rows;
    }

    // What expressions have given of such a list, wholly or in part. Nothing when one was to give all of it and didn't.
    std::optional<std::vector<json::Object>> ComputedObjects(std::string_view key) const {
        using Elements = std::vector<workflows::Definition::Parameter::Element>;
        const auto& expressions = Node().expressions;
        const auto setting = std::ranges::find(expressions, key, &workflows::Definition::Parameter::key);
        if (setting == expressions.end()) return std::vector<json::Object>();
        const json::Value& value = *Settings().Find(key);
        json::Array entries;
        if (const auto* const elements = std::get_if<Elements>(&setting->value)) {
            for (std::size_t at = 0; at < elements->size(); ++at)
                if (const auto& element = (*elements)[at]; !element.text.pieces.empty() || !element.members.empty())
                    AddEntries(key, json::Array{value.get_array().at(at)}, entries);
        } else {
            const std::string text = Settings().Trimmed(key);
            if (text.empty() || text == "null") return std::nullopt;
            AddEntries(key, value, entries);
        }
        return ToObjects(key, std::move(entries));
    }

    // All that `work` changes is stored at once, and never twice: a crash may repeat this step.
    engine::Outcome Write(const std::function<json::Value(OpenDataTable&)>& work) const {
        if (Execution().IsFast()) return Done(tables_.Write(Project(), uid_, work));
        const std::string step =
            fmt::format("{}#{}#{}#{}", Execution().Uid(), App().instId, Instance().index, Instance().loopIndex);
        return Done(tables_.WriteOnce(step, Project(), uid_, work))
            .Writing([&tables = tables_, project = Project(), step](storage::Connection& connection) {
                connection.AfterCommit([&tables, project, step] { tables.ForgetStep(project, step); });
            });
    }

    [[noreturn]] static void RefuseFormat(std::string_view key, std::string_view why) {
        base::ThrowInvalid(fmt::format("invalid {} format: {}", key, why), base::Because("other").At(key).Quoting(why));
    }

    DataTables& tables_;
    const std::string uid_;

private:
    static json::Value Parsed(std::string_view key, std::string_view text) {
        try {
            return json::Parse(text);
        } catch (const base::Error& error) {
            RefuseFormat(key, error.what());
        }
    }

    // An empty list may be null.
    static void AddEntries(std::string_view key, const json::Value& value, json::Array& entries) {
        if (value.is_null()) return;
        if (value.is_string()) return AddEntries(key, Parsed(key, value.get_string()), entries);
        if (!value.is_array()) RefuseFormat(key, "it is no list");
        for (const json::Value& entry : value.get_array()) {
            if (entry.is_string() && base::Trim(entry.get_string()).starts_with('[')) AddEntries(key, entry, entries);
            else entries.push_back(entry);
        }
    }

    // Columns of times take the server's local times with their offsets, and all others the text as it is.
    void TakeMoments(std::string_view key, const std::vector<json::Object>& with_offsets,
                     std::vector<json::Object>& objects) const {
        const auto table = tables_.GetDataTable(Project(), uid_, !Execution().IsFast());
        const auto columns = table ? table->Columns() : std::vector<workspace::DataTableColumn>();
        const auto has_times = [&](std::string_view name) {
            const auto column = std::ranges::find(columns, name, &workspace::DataTableColumn::name);
            return workspace::IsKeptTime(name) || (column != columns.end() && HoldsTimes(column->Type()));
        };
        for (std::size_t at = 0; at < std::min(objects.size(), with_offsets.size()); ++at) {
            // A condition names its column, a row has a member for each.
            const json::Value* const column = key == "filters" ? objects[at].if_contains("column") : nullptr;
            for (auto& [member, value] : objects[at]) {
                const json::Value* const moment = with_offsets[at].if_contains(member);
                if (moment && IsSameMoment(value, *moment) &&
                    has_times(column ? engine::TextOf(*column) : std::string(member)))
                    value = *moment;
            }
        }
    }

    // Whether a text is a local time, and the other one the same with its offset. More than the time may stand there,
    // such as an offset that the workflow's author has added.
    static bool IsSameMoment(const json::Value& local, const json::Value& moment) {
        if (!local.is_string() || !moment.is_string()) return false;
        const base::Time time = base::TimeFromText(base::Trim(local.get_string()));
        return time != base::Time() && time == base::TimeFromRfc3339(base::Trim(moment.get_string()));
    }
};

class DataTableQuery final : public DataTableApp {
public:
    using DataTableApp::DataTableApp;

private:
    engine::Outcome Work() override {
        constexpr std::int64_t kDefaultLimit = 20;
        constexpr std::int64_t kMaxLimit = 1000;
        const std::int64_t limit = Settings().Integer("limit");
        const std::int64_t offset = std::max<std::int64_t>(Settings().Integer("offset"), 0);
        const std::vector<workspace::RowFilter> filters = Filters();
        const bool lacks_value = LacksValue();
        const auto read = [&](OpenDataTable& table) {
            // A condition that can't be applied would let every row pass, for whatever node comes next.
            for (std::size_t at = 0; at < filters.size(); ++at)
                WithPlace(
                    "filters", [&] { return fmt::format("filters[{}]", at); },
                    [&] { workspace::CheckRowFilter(filters[at], table.Columns()); });
            if (lacks_value) return OpenDataTable::RowPage();
            return table.GetDataTableRows(limit > 0 ? std::min(limit, kMaxLimit) : kDefaultLimit, offset, filters);
        };
        const auto page = tables_.Read(Project(), uid_, read, !Execution().IsFast());
        // The editor tells it. The output may be too large to come along with the run.
        const auto count = static_cast<std::int64_t>(page.rows.size());
        if (count < page.total - offset) SetParameter("found", json::Object{{"rows", count}, {"total", page.total}});
        return Done(json::Object{{"rows", json::ToValue(page.rows)}, {"total", page.total}});
    }

    // Whether a condition compares with a value that its expression didn't give. All rows would pass many such
    // conditions, and the next node may delete what this one finds.
    bool LacksValue() const {
        const auto computed = ComputedObjects("filters");
        const bool lacks = !computed || std::ranges::any_of(workspace::ReadRowFilters(json::ToValue(*computed)),
                                                            workspace::LacksValue);
        if (lacks) Warn("a value to compare with is missing: no row is found");
        return lacks;
    }

    std::vector<workspace::RowFilter> Filters() const {
        if (Settings().Trimmed("filters").empty()) return {};
        json::Array conditions;
        for (json::Object& condition : NeedObjects("filters")) {
            for (const auto& [member, value] : condition)
                if (value.is_structured())
                    RefuseFormat("filters", fmt::format("the {} of filters[{}] is no text", std::string_view(member),
                                                        conditions.size()));
            conditions.emplace_back(std::move(condition));
        }
        return workspace::ReadRowFilters(conditions);
    }
};

class DataTableInsert final : public DataTableApp {
public:
    using DataTableApp::DataTableApp;

private:
    engine::Outcome Work() override {
        const std::vector<json::Object> rows = NeedObjects("rows");
        const std::vector<json::Object> found = WithoutMissing(rows);
        // The author may have made room for more entries than there are.
        const auto is_left_out = [&](std::size_t at) { return found[at].empty() && !rows[at].empty(); };
        std::size_t left_out = 0;
        for (std::size_t at = 0; at < rows.size(); ++at) left_out += is_left_out(at);
        if (left_out > 0 && left_out == rows.size())
            base::ThrowInvalid("nothing to add: all inserted values are missing", base::Because("empty").At("rows"));
        return Write([&](OpenDataTable& table) {
            json::Array ids;
            for (std::size_t at = 0; at < rows.size(); ++at)
                if (!is_left_out(at))
                    ids.push_back(WithPlace(
                        "rows", [&] { return fmt::format("failed to insert row[{}]", at); },
                        [&] { return table.AddDataTableRow(rows[at]); }));
            const std::size_t count = ids.size();
            return json::Object{{"insertedIds", std::move(ids)}, {"count", count}};
        });
    }
};

class DataTableUpdate final : public DataTableApp {
public:
    using DataTableApp::DataTableApp;

private:
    struct Change {
        std::size_t number;  // of its row
        std::int64_t id;
        json::Object values;
    };

    engine::Outcome Work() override {
        const std::vector<Change> changes = Changes();
        engine::Outcome outcome = Write([changes](OpenDataTable& table) {
            json::Array ids;
            for (const auto& [number, id, values] : changes) {
                const bool exists = WithPlace(
                    "rows", [&] { return fmt::format("failed to update row[{}] id={}", number, id); },
                    [&] { return table.UpdateDataTableRow(id, values); });
                if (exists) ids.emplace_back(id);
            }
            const std::size_t count = ids.size();
            return json::Object{{"updatedIds", std::move(ids)}, {"count", count}};
        });
        TellUnknown(changes, outcome.output.at("updatedIds").as_array());
        return outcome;
    }

    // The editor says which rows the table doesn't have.
    void TellUnknown(const std::vector<Change>& changes, const json::Array& changed) const {
        json::Array unknown;
        const auto* next = changed.begin();
        for (const Change& change : changes) {
            if (next != changed.end() && *next == json::Value(change.id)) ++next;
            else unknown.emplace_back(change.id);
        }
        if (!unknown.empty()) SetParameter("unknown", std::move(unknown));
    }

    // A column whose inserted value is missing keeps its own, and a row without anything to change is left out.
    std::vector<Change> Changes() const {
        std::vector<Change> changes;
        const auto refuse = [](const std::string& message) {
            base::ThrowInvalid(message, base::Because("other").At("rows").Quoting(message));
        };
        std::vector<json::Object> rows = WithoutMissing(NeedObjects("rows"));
        for (std::size_t number = 0; number < rows.size(); ++number)
            if (!rows[number].contains("id")) refuse(fmt::format("rows[{}] must contain 'id' field", number));
        for (std::size_t number = 0; number < rows.size(); ++number) {
            const auto id = ToInt64(rows[number].at("id"));
            if (!id || *id <= 0) refuse(fmt::format("rows[{}] 'id' is invalid", number));
            rows[number].stable_erase("id");
            if (!rows[number].empty()) changes.push_back({number, *id, std::move(rows[number])});
        }
        return changes;
    }
};

class DataTableDelete final : public DataTableApp {
public:
    using DataTableApp::DataTableApp;

private:
    engine::Outcome Work() override {
        std::vector<std::int64_t> ids;
        for (const json::Value& entry : NeedList("row_ids")) {
            // A row that was found stands for its id.
            const json::Value* const of_row = entry.is_object() ? entry.get_object().if_contains("id") : nullptr;
            const auto id = ToInt64(of_row ? *of_row : entry);
            if (!id) {
                const std::string text = entry.is_string() ? std::string(entry.get_string()) : json::Text(entry);
                base::ThrowInvalid(fmt::format("row_ids[{}] is no number", ids.size()),
                                   base::Because("no_number").At("row_ids").With("value", text));
            }
            ids.push_back(*id);
        }
        return Write([ids](OpenDataTable& table) {
            return json::Object{{"deletedCount", table.DeleteDataTableRows(ids)}};
        });
    }
};

}  // namespace

void AddDataTable(engine::Factory& factory, const Services& services) {
    workspace::DataTables& tables = services.workspace.dataTables;
    factory.Add<DataTableQuery>("data-table-query", tables);
    factory.Add<DataTableInsert>("data-table-insert", tables);
    factory.Add<DataTableUpdate>("data-table-update", tables);
    factory.Add<DataTableDelete>("data-table-delete", tables);
}

}  // namespace nodes
