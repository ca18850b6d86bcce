#include "workflows/workflow_saver.h"

#include <fmt/format.h>

#include <exception>
#include <set>

#include "base/error.h"
#include "base/log/log.h"
#include "state/broadcast.h"
#include "state/locks.h"
#include "workflows/document/verify.h"
#include "workflows/version_summary.h"

namespace workflows {
namespace {

// One change at a time, so that what the bindings have checked still holds when it is written.
constexpr const char* kLock = "ChangeWorkflow";

WorkflowData ReadDocument(const Workflow& workflow) { return json::To<WorkflowData>(json::Parse(workflow.apps)); }

// An old document that can't be read any more must not keep anybody from fixing or deleting it.
std::optional<WorkflowData> ReadOldDocument(const Workflow& workflow) {
    try {
        return ReadDocument(workflow);
    } catch (const base::Error& error) {
        base::log::Error("The stored document of workflow {} can't be read: {}", workflow.id, error.what());
        return std::nullopt;
    }
}

Change SwitchOf(Workflow stored, std::string_view user) {
    const auto document = ReadOldDocument(stored);
    Change change{.before = stored,
                  .oldDocument = document,
                  .after = std::move(stored),
                  .document = document,
                  .user = std::string(user)};
    change.after->enabled = !change.before->enabled;
    return change;
}

}  // namespace

void WorkflowSaver::Check(Change& change) {
    if (change.after) VerifyEngine(change.after->engine);
    for (Binding* binding : bindings_) binding->Check(change);
}

// All changes happen in one transaction, in which `write` changes each workflow's own row.
template <class Write>
std::vector<Change> WorkflowSaver::Carry(std::vector<Change> changes, Write write) {
    changes = databases_.Main().Write([&](storage::Connection& connection) {
        std::vector<Change> attempts = changes;
        for (Change& attempt : attempts) {
            write(connection, attempt);
            for (Binding* binding : bindings_) binding->Write(connection, attempt);
        }
        return attempts;
    });
    for (const Change& change : changes) state_.broadcast->Publish(kChangeChannel, std::to_string(change.Id()));
    // The change is committed; a binding whose Follow fails doesn't stop the others.
    std::exception_ptr first;
    for (const Change& change : changes)
        for (Binding* binding : bindings_) {
            try {
                binding->Follow(change);
            } catch (const std::exception& error) {
                base::log::Error("After the change of workflow {}: {}", change.Id(), error.what());
                if (!first) first = std::current_exception();
            }
        }
    if (first) std::rethrow_exception(first);
    return changes;
}

Workflow WorkflowSaver::Save(Change change, std::string_view summary) {
    // A binding that needs a token for the new document sets it.
    change.after->triggerToken.clear();
    Check(change);
    const auto saved = Carry({std::move(change)}, [&](storage::Connection& connection, Change& attempt) {
        attempt.after = workflows_.Store(connection, *attempt.after, summary, attempt.user);
        // A rollback to the newest version adds no version, but still records who did it.
        if (!summary.empty())
            connection.Update<WorkflowHistory>("change_summary=?, created_by=? where workflow_id=? and version=?",
                                               summary, attempt.user, attempt.Id(), attempt.after->currentVersion);
    });
    return saved.front().after.value();
}

Workflow WorkflowSaver::GetOwn(std::string_view project, std::int64_t id) {
    auto workflow = workflows_.GetWorkflow(id);
    if (!workflow) throw base::Error(base::codes::kNotExist);
    if (workflow->project != project) throw base::Error(base::codes::kPermissionDenied);
    return *std::move(workflow);
}

Workflow WorkflowSaver::CreateWorkflow(std::string_view language, std::string_view project, std::string_view user,
                                       WorkflowData document) {
    const state::LockHandle held = state_.locks->LockOrThrow(kLock);
    document.workflowId = 0;
    Change change{.after = MakeWorkflow(project, user, std::move(document), types_),
                  .user = std::string(user),
                  .language = std::string(language)};
    change.after->storeInDb = true;
    change.document = ReadDocument(*change.after);
    return Save(std::move(change), kFirstVersion);
}

Workflow WorkflowSaver::ModifyWorkflow(std::string_view language, std::string_view project, std::string_view user,
                                       WorkflowData document) {
    const state::LockHandle held = state_.locks->LockOrThrow(kLock);
    return Replace(GetOwn(project, document.workflowId), std::move(document), language, user, "");
}

Workflow WorkflowSaver::Replace(Workflow stored, WorkflowData document, std::string_view language,
                                std::string_view user, std::string_view summary) {
    Change change{.oldDocument = ReadOldDocument(stored),
                  // It goes on running as its creator, whoever saves it.
                  .after = MakeWorkflow(stored.project, stored.user, std::move(document), types_),
                  .user = std::string(user),
                  .language = std::string(language)};
    change.after->publishStatus = stored.publishStatus;
    change.after->isAiCreated = stored.isAiCreated;
    change.after->createAt = stored.createAt;
    change.document = ReadDocument(*change.after);
    change.before = std::move(stored);
    return Save(std::move(change), summary);
}

bool WorkflowSaver::EnabledWorkflow(std::string_view project, std::string_view user, std::int64_t id) {
    const state::LockHandle held = state_.locks->LockOrThrow(kLock);
    Change change = SwitchOf(GetOwn(project, id), user);
    // Switching off is never refused, whatever is stored.
    if (change.IsLive()) Check(change);
    const auto switched = Carry({std::move(change)}, [&](storage::Connection& connection, Change& attempt) {
        // Another process may have switched it since it was read, and each click counts.
        connection.Update<Workflow>("enabled=1-enabled where id=?", id);
        const auto enabled = connection.Value<bool>("select enabled from workflow where id=?", id);
        if (!enabled) throw base::Error(base::codes::kNotExist);
        attempt.after->enabled = *enabled;
        attempt.before->enabled = !*enabled;
    });
    return switched.front().after->enabled;
}

void WorkflowSaver::EnabledWorkflowWithStatus(std::string_view project, std::string_view user, std::int64_t id,
                                              bool enabled) {
    const state::LockHandle held = state_.locks->LockOrThrow(kLock);
    Workflow stored = GetOwn(project, id);
    if (stored.enabled == enabled) return;
    Change change = SwitchOf(std::move(stored), user);
    if (enabled) Check(change);
    Switch(std::move(change));
}

void WorkflowSaver::Switch(Change change) {
    Carry({std::move(change)}, [](storage::Connection& connection, const Change& attempt) {
        connection.Update<Workflow>("enabled=? where id=?", attempt.after->enabled, attempt.Id());
    });
}

void WorkflowSaver::DisableOrphans() {
    const auto read_orphans = [](storage::Connection& connection) {
        return connection.Select<Workflow>("where enabled=? and project not in (select uuid from project)", true);
    };
    // Mostly there are none, and then a start must not wait for another process's lock.
    if (databases_.Main().Read(read_orphans).empty()) return;
    const state::LockHandle held = state_.locks->LockOrThrow(kLock);
    auto orphans = databases_.Main().Read(read_orphans);
    // One by one, so that a failure leaves no other workflow on.
    for (Workflow& orphan : orphans) {
        const std::int64_t id = orphan.id;
        try {
            Switch(SwitchOf(std::move(orphan), ""));
            base::log::Warning("Workflow {} was switched off, since its project is deleted", id);
        } catch (const base::Error& error) {
            base::log::Error("Switching off workflow {} of a deleted project: {} {}", id, error.what(), error.Cause());
        }
    }
}

void WorkflowSaver::DeleteWorkflow(std::string_view project, std::string_view user,
                                   const std::vector<std::int64_t>& ids) {
    const state::LockHandle held = state_.locks->LockOrThrow(kLock);
    std::vector<Change> changes;
    for (const std::int64_t id : std::set(ids.begin(), ids.end())) {
        auto stored = workflows_.GetWorkflowByProject(id, project);
        if (!stored) continue;
        auto document = ReadOldDocument(*stored);
        changes.push_back({.before = std::move(stored), .oldDocument = std::move(document), .user = std::string(user)});
        Check(changes.back());
    }
    Carry(std::move(changes), [](storage::Connection& connection, const Change& attempt) {
        connection.Delete<Workflow>("where id=?", attempt.Id());
    });
}

std::int64_t WorkflowSaver::RollbackWorkflowVersion(std::string_view project, std::string_view user, std::int64_t id,
                                                    std::int64_t version) {
    const state::LockHandle held = state_.locks->LockOrThrow(kLock);
    Workflow stored = GetOwn(project, id);
    const auto old = workflows_.GetWorkflowVersion(id, version);
    if (!old) throw base::Error(base::codes::kNotExist, fmt::format("version {} not found: no row", version));
    if (old->project != stored.project) throw base::Error(base::codes::kInvalidParams, "project mismatch");
    WorkflowData document;
    try {
        document = json::To<WorkflowData>(json::Parse(old->apps));
    } catch (const base::Error& error) {
        throw base::Error(base::codes::kInvalidParams, fmt::format("unmarshal workflow data fail: {}", error.what()));
    }
    document.workflowId = id;
    document.enabled = stored.enabled;  // going back never switches a workflow on or off
    return Replace(std::move(stored), std::move(document), "", user, fmt::format("{}{}", kRollback, version))
        .currentVersion;
}

}  // namespace workflows
