#include "server/project_rows.h"

#include <fmt/format.h>

#include <algorithm>
#include <span>

#include "runs/records/where_clause.h"
#include "server/databases.h"

namespace server {
namespace {

constexpr std::size_t kAtOnce = 200;  // in one transaction, for which others wait

constexpr std::string_view kStaying[] = {
    "api_key",             // tells that there was such a project
    "deleted_custom_app",  // others may still name the node
    "project_shard",       // where its rows are looked for
    "user",                // has another meaning there
    "execution",           // these two have gone run by run, also from the tables of each week
    "app_inst",
};

bool HasColumn(const storage::Table& table, std::string_view name) {
    return std::ranges::find(table.columns, name, &storage::Column::name) != table.columns.end();
}

// The column by which the table's rows belong to a project; "" when there is none.
std::string_view ProjectColumn(const storage::Table& table) {
    for (const std::string_view name : {"project", "project_id"})
        if (HasColumn(table, name)) return name;
    return "";
}

// Deletes the rows with one of these values, for all of which it looks through the table once.
void Delete(storage::Database& database, const storage::Table& table, std::string_view column,
            std::span<const storage::Bound> owners, const std::stop_token& stop) {
    const std::string select = fmt::format("select id from `{}` where `{}` {} and id>? order by id limit {}",
                                           table.name, column, runs::In(owners.size()), kAtOnce);
    for (std::int64_t passed = 0; !stop.stop_requested();) {
        std::vector<storage::Bound> ids;
        database.Read([&](storage::Connection& connection) {
            std::vector<storage::Bound> values(owners.begin(), owners.end());
            values.emplace_back(passed);
            for (const auto rows = connection.Run(select, values); rows->Next();) ids.emplace_back(rows->Integer(0));
        });
        if (ids.empty()) return;
        passed = std::get<std::int64_t>(ids.back());
        database.Write(
            [&](storage::Connection& connection) {
                connection.Change(fmt::format("delete from `{}` where id {}", table.name, runs::In(ids.size())), ids);
            },
            storage::Isolation::ReadCommitted);
    }
}

}  // namespace

bool ProjectRows::ForgetProject(const std::string& project, const std::stop_token& stop) {
    const auto ids = databases_.Main().Read([&](storage::Connection& connection) {
        return connection.List<std::int64_t>("select distinct workflow_id from workflow_history where project=?",
                                             project);
    });
    const std::vector<storage::Bound> workflows(ids.begin(), ids.end());
    const std::vector<storage::Table> tables = AllTables();
    // First, while the versions tell which workflows there were.
    accounts::OnEach(databases_, [&](storage::Database& database) {
        for (const storage::Table& table : tables)
            if (ProjectColumn(table).empty() && HasColumn(table, "workflow_id"))
                for (std::span<const storage::Bound> left(workflows); !left.empty();) {
                    const auto some = left.first(std::min(left.size(), kAtOnce));
                    Delete(database, table, "workflow_id", some, stop);
                    left = left.subspan(some.size());
                }
    });
    const storage::Bound owner[] = {project};
    accounts::OnEach(databases_, [&](storage::Database& database) {
        for (const storage::Table& table : tables)
            if (const auto column = ProjectColumn(table);
                !column.empty() && std::ranges::find(kStaying, table.name) == std::end(kStaying))
                Delete(database, table, column, owner, stop);
    });
    return true;
}

}  // namespace server
