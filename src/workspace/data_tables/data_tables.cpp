/*
 * Creates, lists, renames and deletes data tables, and does the write of a run's step once even if
 * the run repeats it. DatabaseOf opens the storage at the first use and then picks the database,
 * which is the one file or that of the project. Changes of a table's rows or definition go through
 * a TableChange, and Guarded decides what a caller sees of an outage. mutex_ covers the opening
 * and stored_steps_, the names of the steps that can be forgotten; these are only in memory until
 * a later WriteOnce deletes their rows.
 */
#include "workspace/data_tables/data_tables.h"

#include "base/crypto/crypto.h"
#include "base/text/characters.h"
#include "workspace/data_tables/move.h"
#include "workspace/data_tables/take_over.h"

namespace workspace {
namespace {

// What a step of a run has written, for as long as the run may repeat it.
struct DataTableStep {
    std::int64_t id = 0;
    std::string project;  // "" in rows from earlier versions
    std::string step;
    std::string result;  // JSON
    base::Time createAt;

    // The index is on the step alone, without its project. Should two writers carry out the same
    // step at once, the second insert fails and its write is undone.
    static storage::Layout Table() {
        return {.table = "data_table_step",
                .lengths = {{"project", 100}, {"step", 300}},
                .indexes = {storage::Unique("data_table_step_uniq", {"step"})}};
    }
};
BOOST_DESCRIBE_STRUCT(DataTableStep, (), (id, project, step, result, createAt))

// A crash loses the list of those that can be forgotten. No run waits this long to be taken up again.
constexpr std::chrono::days kMaxAgeOfStep{90};

// Runs when a database is opened, so a process that stays up doesn't repeat it.
void DropOldSteps(storage::Database& database) {
    database.Write(
        [](storage::Connection& connection) {
            connection.Delete<DataTableStep>("where create_at<?", base::Now() - kMaxAgeOfStep);
        },
        storage::Isolation::ReadCommitted);
}

// The description table has to be there before TakeOverDataTables works on it. A file that is
// about to move to a cluster passes through here too, so the move begins with tables that have
// been taken over.
std::unique_ptr<storage::Database> OpenTableFile(const std::filesystem::path& file) {
    auto opened = storage::OpenSqlite(file);
    opened->Prepare({storage::TableOf<DataTable>(), storage::TableOf<DataTableStep>()});
    opened->Write(TakeOverDataTables);
    return opened;
}

}  // namespace

// The `&&` ends it before the query on SQLite, which has no information_schema. On MySQL the
// existence of the description table decides, even if it has no rows.
bool DataTables::HasShared(storage::Database& database) {
    return database.Read([](storage::Connection& connection) {
        return !connection.IsSqlite() &&
               connection.Value<std::int64_t>(
                   "select 1 from information_schema.tables where table_schema=database() and table_name=?",
                   storage::TableOf<DataTable>().name);
    });
}

// Whoever comes during the opening waits for the lock and then finds it done. is_open_ is set
// last, so after a failure the next call tries again from the beginning.
void DataTables::Open() {
    const std::lock_guard lock(mutex_);
    if (is_open_) return;
    if (databases_) {
        OpenShared();
    } else {
        opened_file_ = OpenTableFile(file_);
        DropOldSteps(*opened_file_);
    }
    is_open_ = true;
}

void DataTables::OpenShared() {
    for (storage::Database* database : databases_->All()) {
        database->Prepare(
            {storage::TableOf<DataTable>(), storage::TableOf<DataTableStep>(), storage::TableOf<MovedDataTable>()});
        DropOldSteps(*database);
        TableChange::DropForgotten(*database, *locks_);
    }
    // Comes after the loop, because the tables of the file may go to the database of any project,
    // and these have to be prepared. The opened file lives until the end of this statement.
    if (std::filesystem::exists(file_)) MoveDataTables(*OpenTableFile(file_), file_, *databases_, *locks_);
}

// Must not be called with mutex_ held, since Open locks it and a std::mutex can't be locked twice
// by one thread.
storage::Database& DataTables::DatabaseOf(const std::string& project) {
    Open();
    return databases_ ? databases_->OfProject(project) : *opened_file_;
}

DataTable DataTables::Need(storage::Connection& connection, const std::string& project, const std::string& uid) {
    if (!HoldRowTable(connection, uid)) throw base::Error(base::codes::kNotExist);
    // Asks for both, so a uid of another project ends in the same kNotExist as one that nobody
    // has.
    auto table = connection.Find<DataTable>("where project=? and uid=?", project, uid);
    if (!table) throw base::Error(base::codes::kNotExist);
    return *std::move(table);
}

std::string DataTables::CreateDataTable(const std::string& project, const std::string& user, const std::string& name,
                                        const std::vector<DataTableColumn>& columns) {
    const std::string uid = base::RandomHex(16);
    Guarded([&] {
        TableChange change(DatabaseOf(project), locks_, uid);
        // The description is inserted with an empty list before its columns are made. If one of
        // them is refused, such as "Created_At", the exception leaves the write and the
        // description goes with it. The uid comes from outside, so a repeated write uses the same
        // one.
        change.Write([&](storage::Connection& connection) {
            DataTable table{.name = base::Composed(name),
                            .project = project,
                            .user = user,
                            .uid = uid,
                            .columns = "[]",
                            .cellsChecked = true};
            connection.Insert(table);
            OpenDataTable open(connection, table, &change);
            open.Create(columns);
            open.Finish();
        });
    });
    return uid;
}

accounts::Page<DataTable> DataTables::GetDataTableList(const std::string& project, const std::string& keyword,
                                                       std::int64_t limit, std::int64_t offset) {
    const std::string pattern = storage::Containing(keyword);
    const std::string matching = "where project=? and lower(name) like lower(?) escape '!'";
    return Guarded([&] {
        // Total and page come from one read with one condition, so that the total also counts the
        // matches beyond the page.
        return DatabaseOf(project).Read([&](storage::Connection& connection) {
            return accounts::Page<DataTable>{
                .total = connection.Count<DataTable>(matching, project, pattern),
                .list = connection.Select<DataTable>(matching + " order by id desc limit ? offset ?", project, pattern,
                                                     accounts::PageLimit(limit), accounts::PageOffset(offset))};
        });
    });
}

std::optional<DataTable> DataTables::GetDataTable(const std::string& project, const std::string& uid, bool may_wait) {
    const auto find = [&](storage::Connection& connection) {
        return connection.Find<DataTable>("where project=? and uid=?", project, uid);
    };
    return Guarded([&] { return DatabaseOf(project).Read(find); }, may_wait);
}

void DataTables::UpdateDataTableName(const std::string& project, const std::string& uid, const std::string& name) {
    Guarded([&] {
        // Changes the description alone: the SQL table is named by its uid, so a new name needs no
        // TableChange.
        DatabaseOf(project).Write(
            [&](storage::Connection& connection) {
                connection.Update<DataTable>("name=? where project=? and uid=?", base::Composed(name), project, uid);
            },
            storage::Isolation::ReadCommitted);
    });
}

void DataTables::DeleteDataTable(const std::string& project, const std::string& uid) {
    Guarded([&] {
        TableChange change(DatabaseOf(project), locks_, uid);
        change.Write([&](storage::Connection& connection) {
            const auto table = connection.Find<DataTable>("where project=? and uid=?", project, uid);
            if (table) OpenDataTable(connection, *table, &change).Drop();
        });
    });
}

bool DataTables::ForgetProject(const std::string& project, const std::stop_token& stop) {
    // Without a file there is nothing to forget, and DatabaseOf would make one.
    if (!databases_ && !std::filesystem::exists(file_)) return true;
    while (!stop.stop_requested()) {
        // Each round deletes the newest table that is left, in a write of its own, so the offset
        // stays 0.
        const auto first = GetDataTableList(project, "", 1, 0).list;
        if (first.empty()) break;
        DeleteDataTable(project, first.front().uid);
    }
    Guarded([&] {
        DatabaseOf(project).Write(
            [&](storage::Connection& connection) { connection.Delete<DataTableStep>("where project=?", project); },
            storage::Isolation::ReadCommitted);
    });
    return true;
}

json::Value DataTables::WriteOnce(const std::string& step, const std::string& project, const std::string& uid,
                                  const std::function<json::Value(OpenDataTable&)>& work) {
    const auto write = [&] {
        storage::Database& database = DatabaseOf(project);
        std::vector<std::string> stored;
        {
            const std::lock_guard lock(mutex_);
            // Taken out as a whole under the lock, so that no other writer deletes the same rows,
            // and the lock isn't held during the write.
            stored.swap(stored_steps_[&database]);
        }
        try {
            TableChange change(database, locks_, uid);
            return change.Write([&](storage::Connection& connection) {
                // Comes before the search below, so a step that was forgotten and comes again
                // counts as new.
                for (const std::string& old : stored) connection.Delete<DataTableStep>("where step=?", old);
                if (const auto done = connection.Find<DataTableStep>("where step=?", step))
                    return json::Parse(done->result);
                // Its rows and the stored result belong to one transaction: after a crash both are
                // there or neither is, and a repetition can rely on the stored result.
                const json::Value result = Carry(connection, change, project, uid, work);
                DataTableStep written{.project = project, .step = step, .result = json::Text(result)};
                connection.Insert(written);
                return result;
            });
        } catch (...) {
            // Their rows are still there.
            const std::lock_guard lock(mutex_);
            auto& steps = stored_steps_[&database];
            steps.insert(steps.end(), stored.begin(), stored.end());
            throw;
        }
    };
    // The outage itself reaches the run, so that it can wait and repeat the step.
    return Guarded(write, true);
}

void DataTables::ForgetStep(const std::string& project, std::string step) {
    storage::Database& database = DatabaseOf(project);
    const std::lock_guard lock(mutex_);
    stored_steps_[&database].push_back(std::move(step));
}

}  // namespace workspace
