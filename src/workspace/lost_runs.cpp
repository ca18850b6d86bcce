#include "workspace/lost_runs.h"

#include "accounts/data_owners.h"
#include "accounts/projects/configs.h"
#include "runs/records/run_tables.h"

namespace workspace {
namespace {

const std::string kMark = "lost_runs";

std::vector<std::string> FindLostRuns(storage::Connection& connection) {
    auto uids = connection.List<std::string>(
        "select execution_uid from approval union select execution_uid from email_approval");
    std::erase_if(uids, [&](const std::string& uid) { return runs::LocateRun(connection, {}, uid).has_value(); });
    return uids;
}

}  // namespace

void ForgetLostRuns(storage::Databases& databases, accounts::DataOwners& data) {
    accounts::OnEach(databases, [&](storage::Database& database) {
        const auto is_done = [](storage::Connection& connection) {
            return !accounts::Configs::GetMark(connection, kMark).empty();
        };
        if (database.Read(is_done)) return;
        for (const std::string& uid : database.Read(FindLostRuns))
            database.Write([&](storage::Connection& connection) {
                const storage::Bound bound[] = {uid};
                data.ForgetRuns(connection, bound);
            });
        database.Write([](storage::Connection& connection) { accounts::Configs::SetMark(connection, kMark, "gone"); });
    });
}

}  // namespace workspace
