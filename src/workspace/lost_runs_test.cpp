/*
 * Checks that a cleanup of notices left by lost runs can be cut short and completed by a second
 * call. The test fills a database with 250 notices, lets a data owner request a stop during its
 * first deletion, and then calls the cleanup again with a token that can't be stopped.
 */
#include "workspace/lost_runs.h"

#include <gtest/gtest.h>

#include "accounts/data_owners.h"
#include "accounts/messages/message.h"
#include "accounts/schema.h"
#include "runs/records/where_clause.h"
#include "runs/schema.h"
#include "state/bundle.h"
#include "storage/test_database.h"
#include "workspace/schema.h"

namespace workspace {
namespace {

using accounts::Message;

// Ends the server after the first deletion.
class Notices final : public accounts::DataOwner {
public:
    void ForgetRuns(storage::Connection& connection, std::span<const storage::Bound> uids) override {
        // The notices inserted below set no execution_uid, so this finds them only after the
        // cleanup has filled it in.
        connection.Change("delete from message where execution_uid " + runs::In(uids.size()), uids);
        ending.request_stop();
    }
    std::stop_source ending;
};

TEST(LostRuns, TheNextStartGoesOnWhereTheServerEnded) {
    const storage::TestDatabase home;
    storage::Databases databases(home.Open());
    for (const auto& tables : {accounts::Tables(), runs::Tables(), workspace::Tables()})
        databases.Main().Prepare(tables);
    databases.Main().Write([](storage::Connection& connection) {
        for (int run = 1; run <= 250; ++run) {
            Message notice{.user = "ann", .md5 = std::to_string(run), .content = "/#/execution/" + std::to_string(run)};
            connection.Insert(notice);
        }
    });
    const auto left = [&] {
        return databases.Main().Read([](storage::Connection& connection) { return connection.Count<Message>(""); });
    };
    state::Bundle state;
    accounts::DataOwners data(databases, *state.locks);
    Notices notices;
    data.Add(notices);
    ForgetLostRuns(databases, data, notices.ending.get_token());
    // Fails if one deletion covers all 250 notices, since the stop would then come too late to
    // leave any work.
    EXPECT_GT(left(), 0);
    ForgetLostRuns(databases, data, {});
    EXPECT_EQ(left(), 0);
}

}  // namespace
}  // namespace workspace
