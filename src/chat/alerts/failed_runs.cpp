/*
 * Turns the end of a failed run into pending alerts, one for each channel that the project uses.
 * Closing looks at the live run and returns a function that writes the alerts later, once the
 * run's record is at hand. Abandoned has no live run, so it works from the stored record and
 * writes at once. Both pass through AddAlert, which checks the project's settings; test runs are
 * left out.
 */
#include "chat/alerts/failed_runs.h"

#include <fmt/format.h>

#include "chat/alerts/alert_setting.h"
#include "chat/alerts/failed_run.h"
#include "chat/alerts/pending_alert.h"
#include "engine/failure.h"
#include "runs/records/sub_execution.h"
#include "runs/saving/run_rows.h"
#include "storage/connection.h"

namespace chat {
namespace {

// A stopped run counts as failed just when its caller has left; any other stop is taken as
// intended.
bool HasFailed(runs::Status status, std::string_view error) {
    return status == runs::Status::Error || (status == runs::Status::Stop && error == runs::RunSignal::kCallerLeft);
}

// False when the project wants none.
bool AddAlert(storage::Connection& connection, const FailedRun& run, std::int64_t workflow_id) {
    // A project without a row gets no alert either, which fits the defaults: they have no channel
    // on.
    const auto setting = connection.Find<AlertSetting>("where project=? and event_execution_error=1", run.project);
    if (!setting) return false;
    PendingAlert alert{.project = run.project,
                       .title = "Workflow Execution Error",
                       .content = fmt::format("Execution UID: {}\nProject: {}\nError: ", run.uid, run.project),
                       .failure = json::Text(json::ToValue(run)),
                       .workflowId = workflow_id};
    bool is_wanted = false;
    for (const Channel channel : kChannels) {
        // The secrets are still encrypted here. That is enough, because Uses asks just whether
        // they are empty, and an empty secret is stored as empty.
        if (!setting->Uses(channel)) continue;
        is_wanted = true;
        // The same struct is inserted once per channel, each time as a new row without an id.
        alert.id = 0;
        alert.channel = static_cast<std::int64_t>(channel);
        // While one of its alerts waits, those of other workflows tell more.
        const auto waits = connection.Value<std::int64_t>(
            "select 1 from pending_alert where project=? and channel=? and workflow_id=? limit 1", run.project,
            alert.channel, workflow_id);
        // If workflow 7 fails three times while its first alert waits, the places are 0, 1 and 1.
        // A first failure of workflow 8 then gets 0 and goes ahead of the last two.
        alert.place = waits ? 1 : 0;
        connection.Insert(alert);
    }
    return is_wanted;
}

FailedRun Describe(const runs::Execution& record) {
    return {.uid = record.uid,
            .project = record.project,
            .owner = record.user,
            .workflow = record.name,
            .message = record.error};
}

// The node whose failure is the run's. The caller has locked the run.
void NameNode(FailedRun& failed, const runs::Run& run) {
    for (const runs::Instance& instance : run.Instances()) {
        // A node may have failed without ending the run, so its error must equal the run's. The
        // first match wins; without one, `failed` stays as it was.
        if (instance.status != runs::Status::Error || instance.error != run.error) continue;
        const workflows::Definition::Node& node = run.NodeOf(instance);
        failed.node = node.app->name;
        failed.nodeType = node.app->template_;
        failed.message = engine::MessageOf(node, instance);
        if (instance.reason) failed.reason = *instance.reason;
        return;
    }
}

// A called run may carry no test mode of its own, so the link to its caller is asked too.
bool IsTest(storage::Connection& connection, const runs::Execution& record) {
    if (record.mode == runs::kTest) return true;
    const auto link = connection.Find<runs::SubExecution>("where c_uid=?", record.uid);
    return link && !link->testUid.empty();
}

}  // namespace

runs::ClosingWrite FailedRuns::Closing(const runs::Run& run) {
    // Whoever tests looks at the result himself.
    if (!run.TestUid().empty()) return {};
    const std::string& project = run.Record().project;
    const bool has_failed = HasFailed(run.status, run.error);
    // A run that has rows may still fail when they are written: because the database refuses its results.
    if (run.IsFast() && (!has_failed || uninterested_.Find(project))) return {};
    // Stays empty when the run hasn't failed so far or no node matches; the record's own error is
    // then the message.
    FailedRun node;
    if (has_failed) NameNode(node, run);
    const bool is_stored = !run.IsFast() || run.Definition().Document().storeInDb;
    // Runs after Closing has returned, so it holds copies and doesn't touch the live run.
    return [this, node, is_stored](storage::Connection& connection, const runs::Execution& record) {
        // The record decides, not `has_failed`, since the run may have become a failed one while
        // its rows were written.
        if (!HasFailed(runs::ToStatus(record.status), record.error)) return;
        FailedRun failed = Describe(record);
        // A run that isn't stored has no page to open, so the link leads to its workflow.
        if (!is_stored) failed.page = fmt::format("/#/workflow/{}", record.workflowId);
        if (!node.node.empty()) {
            failed.node = node.node;
            failed.nodeType = node.nodeType;
            failed.message = node.message;
            failed.reason = node.reason;
        }
        // Spares the project's "fast" runs the transaction for the next second. Alerts switched on
        // meanwhile are noticed once that has passed.
        if (!AddAlert(connection, failed, record.workflowId)) uninterested_.Keep(record.project, {});
    };
}

void FailedRuns::Abandoned(storage::Connection& connection, const runs::OpenRun& run, const std::string& reason) {
    const auto record = runs::ReadExecution(connection, run.project, run.uid);
    if (!record || IsTest(connection, *record)) return;
    FailedRun failed = Describe(*record);
    // Replaces the record's error, as the reason for giving up the run is what people need; no
    // node is named.
    failed.message = reason;
    AddAlert(connection, failed, run.workflowId);
}

}  // namespace chat
