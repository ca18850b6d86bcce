#pragma once

#include <cstdint>
#include <filesystem>
#include <functional>
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <vector>

#include "accounts/data_owners.h"
#include "accounts/page.h"
#include "storage/database.h"
#include "workspace/data_tables/open_data_table.h"
#include "workspace/data_tables/table_change.h"

namespace workspace {

// The small tables that projects keep for their workflows. Each is a SQL table of its own.
class DataTables final : public accounts::DataOwner {
public:
    // One server keeps them in a SQLite file, whatever its main database is, unless a cluster has worked on that
    // (`HasShared`). It is opened, and made, when it is first used.
    explicit DataTables(std::filesystem::path file) : file_(std::move(file)) {}
    // The processes of a cluster share them: each is in the database of its project. What `file` holds moves there at
    // the first use.
    DataTables(std::filesystem::path file, storage::Databases& databases, state::Locks& locks)
        : file_(std::move(file)), databases_(&databases), locks_(&locks) {}

    // Whether the processes of a cluster have kept their tables in this main database.
    static bool HasShared(storage::Database& database);
    bool AreShared() const { return databases_ != nullptr; }

    // Does now what the first use would have to wait for.
    void Open();

    // Returns its uid.
    std::string CreateDataTable(const std::string& project, const std::string& user, const std::string& name,
                                const std::vector<DataTableColumn>& columns);
    // Newest first; those whose names contain the keyword.
    accounts::Page<DataTable> GetDataTableList(const std::string& project, const std::string& keyword,
                                               std::int64_t limit, std::int64_t offset);
    std::optional<DataTable> GetDataTable(const std::string& project, const std::string& uid, bool may_wait = false);
    // These two do nothing when the project has no such table.
    void UpdateDataTableName(const std::string& project, const std::string& uid, const std::string& name);
    void DeleteDataTable(const std::string& project, const std::string& uid);
    bool ForgetProject(const std::string& project, const std::stop_token& stop) override;

    // `work` gets the OpenDataTable and may return a result. Throws Error (notExist) when the project has no such
    // table. All that one Write does happens, or nothing; it may run more than once. Steps that `may_wait` for the end
    // of an outage get storage::Unavailable.
    template <class Work>
    auto Read(const std::string& project, const std::string& uid, Work&& work, bool may_wait = false) {
        const auto read = [&](storage::Connection& connection) {
            OpenDataTable table(connection, Need(connection, project, uid));
            return work(table);
        };
        return Guarded([&] { return DatabaseOf(project).Read(read); }, may_wait);
    }
    template <class Work>
    auto Write(const std::string& project, const std::string& uid, Work&& work) {
        return Guarded([&] {
            TableChange change(DatabaseOf(project), locks_, uid);
            return change.Write(
                [&](storage::Connection& connection) { return Carry(connection, change, project, uid, work); });
        });
    }

    // A write of a run's step, which is repeated after a crash that kept its result from being stored. The repetition
    // gets the result of the first time and changes nothing. `step` names it in the whole installation; once the result
    // is stored, the table can forget it.
    json::Value WriteOnce(const std::string& step, const std::string& project, const std::string& uid,
                          const std::function<json::Value(OpenDataTable&)>& work);
    void ForgetStep(const std::string& project, std::string step);

private:
    storage::Database& DatabaseOf(const std::string& project);
    void OpenShared();
    static DataTable Need(storage::Connection& connection, const std::string& project, const std::string& uid);

    template <class Work>
    static auto Carry(storage::Connection& connection, TableChange& change, const std::string& project,
                      const std::string& uid, Work&& work) {
        OpenDataTable table(connection, Need(connection, project, uid), &change);
        if constexpr (std::is_void_v<decltype(work(table))>) {
            work(table);
            table.Finish();
        } else {
            auto result = work(table);
            table.Finish();
            return result;
        }
    }

    // Nobody waits for a damaged file.
    template <class Work>
    auto Guarded(Work&& work, bool may_wait = false) {
        try {
            return work();
        } catch (const storage::Unavailable& outage) {
            const bool is_damaged = dynamic_cast<const storage::Damaged*>(&outage) != nullptr;
            if (databases_ || (may_wait && !is_damaged)) throw;
            throw base::Error(base::codes::kInternal, "database not available", outage.Cause());
        }
    }

    const std::filesystem::path file_;
    storage::Databases* const databases_ = nullptr;  // null: the tables are in the file
    state::Locks* const locks_ = nullptr;
    std::mutex mutex_;
    bool is_open_ = false;
    std::unique_ptr<storage::Database> opened_file_;
    std::map<storage::Database*, std::vector<std::string>> stored_steps_;  // deleted with the next step's write
};

}  // namespace workspace
