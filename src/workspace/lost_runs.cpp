/*
 * Deletes what approvals, e-mail approvals and notices have left behind of runs that no longer
 * exist. For each database it first gives old notices the uid of their run, then collects the uids
 * without a run, and has the data owners forget them in batches. A mark stored at the end keeps
 * the work from being done again; a stop before that leaves it unset, so the next call starts
 * over.
 */
#include "workspace/lost_runs.h"

#include <re2/re2.h>

#include <algorithm>
#include <span>

#include "accounts/data_owners.h"
#include "accounts/messages/message.h"
#include "accounts/projects/configs.h"
#include "runs/records/run_tables.h"

namespace workspace {
namespace {

const std::string kMark = "lost_runs";
// Only this exact value counts as done, so a database with any other mark is gone through again.
const std::string kGone = "gone with notices";
constexpr std::size_t kAtOnce = 100;  // in one transaction, for which others wait

// The run that a notice of an earlier version is about. Its page stands in the text, but that of a vote, whose number
// is in the title. Nothing for another notice, and "" once the vote has gone with its run.
std::optional<std::string> FindRunOf(storage::Connection& connection, const accounts::Message& notice) {
    // Takes the number in the first brackets of the title: "Vote [12]-Trip" gives 12.
    static const RE2 kVote(R"(^[^\[]* \[(\d+)\]-)");
    // Finds the run in either kind of link: "/#/execution/345" and
    // "/#/form_inst?executionUid=345&instId=a" both give 345.
    static const RE2 kPage(R"(/#/(?:form_inst\?executionUid=|execution/)(\d+))");
    std::int64_t vote = 0;
    if (notice.content.find("/#/approval_list") != std::string::npos && RE2::PartialMatch(notice.title, kVote, &vote))
        return connection
            .Value<std::string>(
                "select execution_uid from approval where id=(select approval_id from approval_operation where id=?)",
                vote)
            .value_or("");
    std::string uid;
    return RE2::PartialMatch(notice.content, kPage, &uid) ? std::optional(uid) : std::nullopt;
}

void NameRunsOfNotices(storage::Database& database, const std::stop_token& stop) {
    const std::string unnamed = "where execution_uid='' and id>? order by id limit 500";
    // Notices that aren't about a run stay unnamed and would match again, so the loop moves on by
    // id instead of waiting for the query to run dry.
    for (std::int64_t passed = 0; !stop.stop_requested();) {
        const auto notices = database.Read(
            [&](storage::Connection& connection) { return connection.Select<accounts::Message>(unnamed, passed); });
        if (notices.empty()) return;
        passed = notices.back().id;
        database.Write([&](storage::Connection& connection) {
            // Three outcomes: an empty uid deletes the notice, a found one is stored in it, and
            // without a result the notice stays untouched.
            for (const accounts::Message& notice : notices)
                if (const auto uid = FindRunOf(connection, notice); uid && uid->empty())
                    connection.Delete<accounts::Message>("where id=?", notice.id);
                else if (uid) connection.Update<accounts::Message>("execution_uid=? where id=?", *uid, notice.id);
        });
    }
}

std::vector<std::string> FindLostRuns(storage::Connection& connection, const std::stop_token& stop) {
    auto uids = connection.List<std::string>(
        "select execution_uid from approval union select execution_uid from email_approval union "
        "select execution_uid from message where execution_uid<>''");
    // After a stop request the remaining uids are dropped from the list unchecked. Otherwise runs
    // that nobody has looked up would count as lost and have their data deleted.
    std::erase_if(uids, [&](const std::string& uid) {
        return stop.stop_requested() || runs::LocateRun(connection, {}, uid).has_value();
    });
    return uids;
}

}  // namespace

void ForgetLostRuns(storage::Databases& databases, accounts::DataOwners& data, const std::stop_token& stop) {
    accounts::OnEach(databases, [&](storage::Database& database) {
        const auto is_done = [](storage::Connection& connection) {
            return accounts::Configs::GetMark(connection, kMark) == kGone;
        };
        if (database.Read(is_done)) return;
        // Has to come before FindLostRuns, which passes over notices without a uid.
        NameRunsOfNotices(database, stop);
        const auto lost =
            database.Read([&](storage::Connection& connection) { return FindLostRuns(connection, stop); });
        const std::vector<storage::Bound> uids(lost.begin(), lost.end());
        // With 250 lost runs this makes transactions of 100, 100 and 50. A stop takes effect
        // between two of them.
        for (std::span<const storage::Bound> left(uids); !left.empty() && !stop.stop_requested();) {
            const auto some = left.first(std::min(left.size(), kAtOnce));
            database.Write([&](storage::Connection& connection) { data.ForgetRuns(connection, some); });
            left = left.subspan(some.size());
        }
        // The work may be incomplete after a stop, so the mark must not be set.
        if (stop.stop_requested()) return;
        database.Write([](storage::Connection& connection) { accounts::Configs::SetMark(connection, kMark, kGone); });
    });
}

}  // namespace workspace
