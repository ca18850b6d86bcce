/*
 * Carries out changes of stored workflows, together with what the bindings attach to them. A
 * change is first prepared without the lock, then checked under it, and written in one transaction
 * in which the workflow's row comes before the bindings. After the commit the lock is released,
 * the id is published and the bindings follow up. Saves, switches and rollbacks pass through
 * Begin, which prepares again when the stored version or switch has moved; creation and deletion
 * take the lock themselves. The bindings run in the order in which they were bound.
 */
#include "workflows/workflow_saver.h"

#include <fmt/format.h>

#include <algorithm>
#include <cstdlib>
#include <exception>
#include <set>

#include "accounts/projects/configs.h"
#include "accounts/projects/project.h"
#include "base/changed.h"
#include "base/error.h"
#include "base/log/log.h"
#include "state/broadcast.h"
#include "state/locks.h"
#include "workflows/document/live_start.h"
#include "workflows/document/verify.h"
#include "workflows/version_summary.h"

namespace workflows {
namespace {

// One change at a time, so that what the bindings have checked still holds when it is written.
constexpr const char* kLock = "ChangeWorkflow";
// The last stored version from before KeepEarlierStarts.
constexpr const char* kEarlierVersions = "earlier_versions";

// Throws when the text can't be read, which is right for a document that was just made; for stored
// ones there is ReadOldDocument.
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

// A field that was left out is compared with itself and so always fits. Version 3 seen against
// version 4 stored gives false, and an empty Seen gives true.
bool IsCurrent(const Seen& seen, const Workflow& stored) {
    return seen.version.value_or(stored.currentVersion) == stored.currentVersion &&
           seen.digest.value_or(stored.md5) == stored.md5 && seen.enabled.value_or(stored.enabled) == stored.enabled;
}

Change SwitchOf(Workflow stored, std::string_view user) {
    const auto document = ReadOldDocument(stored);
    // The initializers run in the order written, so `before` gets its copy before `stored` is
    // moved into `after`. Both sides share one document, since only the row's switch changes.
    Change change{.before = stored,
                  .oldDocument = document,
                  .after = std::move(stored),
                  .document = document,
                  .user = std::string(user)};
    change.after->enabled = !change.before->enabled;
    return change;
}

// Of two starts of one kind, the first one becomes the last node. Of two APIs, the last one's address was published.
void KeepFirstStart(WorkflowData& document, const NodeTypes& types) {
    const AppData* const live = LiveStart(document, types);
    if (!live || types.Traits(live->template_).api) return;
    const auto first = std::ranges::find(document.apps, live->template_, &AppData::template_);
    // Moves the first start to the end and all nodes after it one place forward: of [start 1,
    // action, start 2] with start 2 live comes [action, start 2, start 1]. `live` then points at a
    // place with another node, so it can't be used after this.
    if (&*first != live) std::rotate(first, first + 1, document.apps.end());
}

}  // namespace

void WorkflowSaver::Prepare(Change& change) {
    // Runs without the lock, and again for each new pass of Begin, so a binding must bear being
    // called more than once for one save.
    for (Binding* binding : bindings_) binding->Prepare(change);
}

void WorkflowSaver::Check(Change& change) {
    // A deletion has no `after`, and so no engine to verify.
    if (change.after) VerifyEngine(change.after->engine);
    for (Binding* binding : bindings_) binding->Check(change);
}

// `prepare` reads what is stored and makes a change of it, for which it may ask the outside. It does so again if
// somebody else has changed the workflow meanwhile.
template <class PrepareChange>
std::pair<state::LockHandle, Change> WorkflowSaver::Begin(PrepareChange prepare) {
    // The lock isn't held while `prepare` runs, as that may take long. A pass that fails the
    // comparison drops its lock at the end of the loop body, before the next one prepares. If the
    // workflow is gone, the loop ends through the exception that `prepare` throws from GetOwn.
    // `prepare` has to set `before`, which is why creation doesn't come this way.
    for (;;) {
        Change change = prepare();
        state::LockHandle held = state_.locks->LockOrThrow(kLock);
        // Read again under the lock, since the row in `change` is from before it. The md5 is left
        // out of the comparison on purpose: KeepEarlierStarts empties it in `before`, and with it
        // the loop would never end.
        const auto stored = workflows_.GetWorkflow(change.Id());
        if (stored && stored->currentVersion == change.before->currentVersion &&
            stored->enabled == change.before->enabled)
            return {std::move(held), std::move(change)};
    }
}

// All changes happen in one transaction, in which `write` changes each workflow's own row. Then others have their turn.
template <class Write>
std::vector<Change> WorkflowSaver::Carry(state::LockHandle held, std::vector<Change> changes, Write write) {
    changes = databases_.Main().Write([&](storage::Connection& connection) {
        // Each run of this function works on a new copy, so a run that was broken off leaves no
        // traces in `changes`. Only the copy that was committed replaces them.
        std::vector<Change> attempts = changes;
        for (Change& attempt : attempts) {
            // The row goes first, so that the bindings see what `write` has put into the attempt,
            // such as the stored workflow after a save or the real state after a switch.
            write(connection, attempt);
            for (Binding* binding : bindings_) binding->Write(connection, attempt);
        }
        return attempts;
    });
    // Not before the commit, or the next holder could check against old rows; not later either, or
    // others would wait for every Follow.
    held.reset();
    for (const Change& change : changes) state_.broadcast->Publish(kChangeChannel, std::to_string(change.Id()));
    // The change is committed; a binding whose Follow fails doesn't stop the others.
    std::exception_ptr first;
    for (const Change& change : changes)
        for (Binding* binding : bindings_) {
            // Each failure is logged, but only the first is kept for the caller.
            try {
                binding->Follow(change);
            } catch (const std::exception& error) {
                base::log::Error("After the change of workflow {}: {}", change.Id(), error.what());
                if (!first) first = std::current_exception();
            }
        }
    // The caller gets an exception although the change is stored, so it doesn't mean that nothing
    // has happened.
    if (first) std::rethrow_exception(first);
    return changes;
}

Workflow WorkflowSaver::Save(state::LockHandle held, Change change, std::string_view summary) {
    // A binding that needs a token for the new document sets it.
    change.after->triggerToken.clear();
    // Under the lock, which `held` carries from the caller into Carry. If it throws, nothing has
    // been written.
    Check(change);
    const auto saved =
        Carry(std::move(held), {std::move(change)}, [&](storage::Connection& connection, Change& attempt) {
            // From here on `after` is the row as stored; its version number serves the update
            // below, the bindings and the caller.
            attempt.after = workflows_.Store(connection, *attempt.after, summary, attempt.user);
            // A rollback to the newest version adds no version, but still records who did it.
            if (!summary.empty())
                connection.Update<WorkflowHistory>("change_summary=?, created_by=? where workflow_id=? and version=?",
                                                   summary, attempt.user, attempt.Id(), attempt.after->currentVersion);
        });
    return saved.front().after.value();
}

// The row may be outdated as soon as it is returned, since no lock is needed here. Whoever writes
// on the strength of it has to go through Begin, which compares it again.
Workflow WorkflowSaver::GetOwn(std::string_view project, std::int64_t id) {
    auto workflow = workflows_.GetWorkflow(id);
    if (!workflow) throw base::Error(base::codes::kNotExist);
    if (workflow->project != project) throw base::Error(base::codes::kPermissionDenied);
    return *std::move(workflow);
}

Workflow WorkflowSaver::CreateWorkflow(std::string_view language, std::string_view project, std::string_view user,
                                       WorkflowData document) {
    // A document that brings the id of another workflow must not be taken for that one.
    document.workflowId = 0;
    Change change{.after = MakeWorkflow(project, user, std::move(document), types_),
                  .user = std::string(user),
                  .language = std::string(language)};
    // Read back from the text that will be stored, so that the bindings work with exactly that and
    // not with what the caller passed.
    change.document = ReadDocument(*change.after);
    Prepare(change);
    // There is no stored row that somebody else could have changed, so the lock alone is enough.
    return Save(state_.locks->LockOrThrow(kLock), std::move(change), kFirstVersion);
}

Workflow WorkflowSaver::ModifyWorkflow(std::string_view language, std::string_view project, std::string_view user,
                                       const WorkflowData& document, const Seen& seen) {
    auto [held, change] = Begin([&] {
        Workflow stored = GetOwn(project, document.workflowId);
        // A copy for each pass, since Begin may call this again and needs the caller's document
        // untouched.
        WorkflowData wanted = document;
        // Taken from the row of this pass: if the document says on but the workflow was switched
        // off meanwhile, it stays off. Without a version the document's own switch counts.
        if (seen.version) wanted.enabled = stored.enabled;
        return Replacement(std::move(stored), std::move(wanted), language, user, seen);
    });
    return Save(std::move(held), std::move(change), "");
}

Change WorkflowSaver::Replacement(Workflow stored, WorkflowData document, std::string_view language,
                                  std::string_view user, const Seen& seen) {
    Change change{.oldDocument = ReadOldDocument(stored), .user = std::string(user), .language = std::string(language)};
    // It stays its author's, whoever saves it. The text keeps the name that it has, even if that author has left: else
    // the next save would add a version without a change.
    const std::string author = change.oldDocument ? change.oldDocument->user : stored.user;
    // The author goes into the text and so has to be the one already there; the next line then
    // gives the row its present owner. If the text names A and the row has passed to B, both stay
    // that way.
    change.after = MakeWorkflow(stored.project, author, std::move(document), types_);
    change.after->user = stored.user;
    // Who repeats a request, since its answer was lost, finds his own document there.
    if (!IsCurrent(seen, stored) && change.after->md5 != stored.md5) base::ThrowChanged();
    // Taken over from the stored row, so that a save doesn't reset them.
    change.after->publishStatus = stored.publishStatus;
    change.after->isAiCreated = stored.isAiCreated;
    change.after->createAt = stored.createAt;
    change.document = ReadDocument(*change.after);
    // Only now, because the lines above still read `stored`. The bindings need both sides of the
    // change to be complete when Prepare runs.
    change.before = std::move(stored);
    Prepare(change);
    return change;
}

// Switching off is never refused, and asks nobody, whatever is stored.
std::pair<state::LockHandle, Change> WorkflowSaver::BeginSwitch(std::string_view project, std::string_view user,
                                                                std::int64_t id, const Seen& seen) {
    auto begun = Begin([&] {
        Workflow stored = GetOwn(project, id);
        // Checked in each pass: if somebody switches the workflow between the read and the lock, a
        // caller who named the state gets the exception, while one who named nothing gets the
        // opposite of the new state.
        if (!IsCurrent(seen, stored)) base::ThrowChanged();
        Change change = SwitchOf(std::move(stored), user);
        if (change.IsLive()) Prepare(change);
        return change;
    });
    // Begin has returned with the lock held, so what is checked here still holds when the caller
    // writes.
    if (begun.second.IsLive()) Check(begun.second);
    return begun;
}

bool WorkflowSaver::EnabledWorkflow(std::string_view project, std::string_view user, std::int64_t id) {
    auto [held, change] = BeginSwitch(project, user, id);
    const auto switched =
        Carry(std::move(held), {std::move(change)}, [&](storage::Connection& connection, Change& attempt) {
            // Another process may have switched it since it was read, and each click counts.
            connection.Update<Workflow>("enabled=1-enabled where id=?", id);
            // Read in the same transaction, so it is the result of this very update. No value
            // means that the row is gone, and the exception then keeps the bindings from writing
            // anything.
            const auto enabled = connection.Value<bool>("select enabled from workflow where id=?", id);
            if (!enabled) throw base::Error(base::codes::kNotExist);
            // The real direction can differ from the prepared one. If off to on was prepared but
            // another process has just switched it on, the update turns it off, and the bindings
            // must see on to off.
            attempt.after->enabled = *enabled;
            attempt.before->enabled = !*enabled;
        });
    return switched.front().after->enabled;
}

void WorkflowSaver::EnabledWorkflowWithStatus(std::string_view project, std::string_view user, std::int64_t id,
                                              bool enabled, const Seen& seen) {
    // A first look without the lock. Somebody with an outdated view is refused even if the state
    // is already the wanted one; otherwise a call that changes nothing ends here.
    const Workflow stored = GetOwn(project, id);
    if (!IsCurrent(seen, stored)) base::ThrowChanged();
    if (stored.enabled == enabled) return;
    // This turns round whatever is stored by then. If off is wanted and somebody else has just
    // switched it off, the change would switch it on again; the test below drops it, and the lock
    // with it.
    auto [held, change] = BeginSwitch(project, user, id, seen);
    // Somebody else may have been quicker.
    if (change.after->enabled != enabled) return;
    Carry(std::move(held), {std::move(change)}, [](storage::Connection& connection, const Change& attempt) {
        connection.Update<Workflow>("enabled=? where id=?", attempt.after->enabled, attempt.Id());
    });
}

void WorkflowSaver::DisableOrphans() {
    const auto orphans = databases_.Main().Read([](storage::Connection& connection) {
        return connection.Select<Workflow>("where enabled=? and project not in (select uuid from project)", true);
    });
    // One by one, so that a failure leaves no other workflow on.
    for (const Workflow& orphan : orphans) {
        try {
            // The orphan's own project is passed, so that GetOwn lets it through. One that was
            // switched off since the query just returns.
            EnabledWorkflowWithStatus(orphan.project, "", orphan.id, false);
            base::log::Warning("Workflow {} was switched off, since its project is deleted", orphan.id);
        } catch (const base::Error& error) {
            base::log::Error("Switching off workflow {} of a deleted project: {} {}", orphan.id, error.what(),
                             error.Cause());
        }
    }
}

// The mark "live_starts" is empty at first, then holds the id of the last workflow saved here, and
// in the end "kept". A second mark holds the highest row id of the versions stored before this
// work began; rollbacks read it, too.
void WorkflowSaver::KeepEarlierStarts() {
    constexpr const char* kMark = "live_starts";
    constexpr const char* kDone = "kept";
    const auto read_mark = [&] {
        return databases_.Main().Read(
            [&](storage::Connection& connection) { return accounts::Configs::GetMark(connection, kMark); });
    };
    const auto set_mark = [&](const std::string& mark) {
        databases_.Main().Write(
            [&](storage::Connection& connection) { accounts::Configs::SetMark(connection, kMark, mark); });
    };
    // Once the work is done, later calls end here without waiting for the lock.
    if (read_mark() == kDone) return;
    const state::LockHandle only = state_.locks->WaitForLock("KeepEarlierStarts");
    // The last one that was done when an earlier start was interrupted.
    const std::string last = read_mark();
    // Another process may have finished while this one waited, so the mark is read again under the
    // lock.
    if (last == kDone) return;
    databases_.Main().Write([&](storage::Connection& connection) {
        // Set only once. After an interruption the versions written by the first run would
        // otherwise count as earlier ones. An empty table gives "0", which isn't empty and so
        // stays, too.
        if (!accounts::Configs::GetMark(connection, kEarlierVersions).empty()) return;
        const auto newest = connection.Value<std::int64_t>("select coalesce(max(id),0) from workflow_history");
        accounts::Configs::SetMark(connection, kEarlierVersions, std::to_string(newest.value_or(0)));
    });
    // An empty mark is read as 0, so the first run takes all ids above it. With "12" the work goes
    // on after workflow 12.
    const auto ids = databases_.Main().Read([&](storage::Connection& connection) {
        return connection.List<std::int64_t>("select id from workflow where id>? order by id",
                                             std::strtoll(last.c_str(), nullptr, 10));
    });
    // Whoever has a newer version was turned round already, or was saved by somebody who saw which start counts.
    const auto has_newer = [&](std::int64_t id) {
        return databases_.Main().Read([&](storage::Connection& connection) {
            const std::string earlier = accounts::Configs::GetMark(connection, kEarlierVersions);
            return connection.Count<WorkflowHistory>("where workflow_id=? and id>?", id,
                                                     std::strtoll(earlier.c_str(), nullptr, 10)) > 0;
        });
    };
    for (const std::int64_t id : ids) {
        try {
            if (has_newer(id)) continue;
            const auto known = workflows_.GetWorkflowData(id);
            const auto starts = [&](const AppData& app) { return types_.Traits(app.template_).starts; };
            // With fewer than two starts there is nothing to choose between.
            if (!known || std::ranges::count_if(known->apps, starts) < 2) continue;
            auto [held, change] = Begin([&] {
                Workflow stored = GetOwn(known->project, id);
                // Read anew in each pass, so that the nodes are moved in the latest document and
                // not in the one that was looked at above.
                WorkflowData document = workflows_.GetWorkflowData(id).value();
                KeepFirstStart(document, types_);
                stored.md5.clear();  // what is bound to it is written anew, even if the document stays the same
                const std::string user = stored.user;
                return Replacement(std::move(stored), std::move(document), "", user);
            });
            Save(std::move(held), std::move(change), "");
            // Only after the save: an interruption between the two makes the next run look at this
            // workflow again instead of leaving it out.
            set_mark(std::to_string(id));
        } catch (const storage::Unavailable&) {
            // Leaves without the final mark, so that a later call goes on after the last id noted.
            throw;
        } catch (const base::Error& error) {
            base::log::Error("The start of workflow {} can't be registered anew: {} {}", id, error.what(),
                             error.Cause());
        }
    }
    // Also set when single workflows have failed; these are in the log and aren't tried again.
    set_mark(kDone);
}

void WorkflowSaver::DeleteWorkflow(std::string_view project, std::string_view user,
                                   const std::vector<std::int64_t>& ids) {
    // Taken before the rows are read, so they can't change until they are deleted, and no second
    // look as in Begin is needed.
    state::LockHandle held = state_.locks->LockOrThrow(kLock);
    std::vector<Change> changes;
    // The set drops ids that are given twice, so that no workflow is deleted and followed up
    // twice.
    for (const std::int64_t id : std::set(ids.begin(), ids.end())) {
        auto stored = workflows_.GetWorkflowByProject(id, project);
        if (!stored) continue;
        auto document = ReadOldDocument(*stored);
        // Without `after` the change is a deletion. If the check of one workflow throws, none of
        // them is deleted, since writing begins only after the loop.
        changes.push_back({.before = std::move(stored), .oldDocument = std::move(document), .user = std::string(user)});
        Check(changes.back());
    }
    Carry(std::move(held), std::move(changes), [](storage::Connection& connection, const Change& attempt) {
        connection.Delete<Workflow>("where id=?", attempt.Id());
    });
}

void WorkflowSaver::DeleteAllOf(const std::string& project, const std::stop_token& stop) {
    constexpr int kAtOnce = 20;  // while nobody can save another one
    while (!stop.stop_requested()) {
        // Deleted rows are gone from the next query, so it needs no offset: 45 workflows go as 20,
        // 20 and 5, and the fourth query finds none. The lock is free between the groups, and a
        // stop takes effect there.
        const auto ids = databases_.Main().Read([&](storage::Connection& connection) {
            return connection.List<std::int64_t>("select id from workflow where project=? order by id limit ?", project,
                                                 kAtOnce);
        });
        if (ids.empty()) return;
        DeleteWorkflow(project, "", ids);
    }
}

std::int64_t WorkflowSaver::RollbackWorkflowVersion(std::string_view project, std::string_view user, std::int64_t id,
                                                    std::int64_t version, const Seen& seen) {
    auto [held, change] = Begin([&] {
        Workflow stored = GetOwn(project, id);
        const auto old = workflows_.GetWorkflowVersion(id, version);
        if (!old) throw base::Error(base::codes::kNotExist, fmt::format("version {} not found: no row", version));
        if (old->project != stored.project) throw base::Error(base::codes::kInvalidParams, "project mismatch");
        WorkflowData document;
        try {
            // A version that can't be read is reported as a wrong parameter, because the caller
            // chose it.
            document = json::To<WorkflowData>(json::Parse(old->apps));
        } catch (const base::Error& error) {
            throw base::Error(base::codes::kInvalidParams,
                              fmt::format("unmarshal workflow data fail: {}", error.what()));
        }
        const std::string earlier = databases_.Main().Read(
            [](storage::Connection& connection) { return accounts::Configs::GetMark(connection, kEarlierVersions); });
        // Compares the id of the history row, not the number of the version. With the mark "40",
        // row 40 is turned round and row 41 stays as it is. Without a mark the limit is 0, and
        // nothing is turned.
        if (old->id <= std::strtoll(earlier.c_str(), nullptr, 10)) KeepFirstStart(document, types_);
        // The old text may carry another id or switch than the workflow has now.
        document.workflowId = id;
        document.enabled = stored.enabled;  // going back never switches a workflow on or off
        return Replacement(std::move(stored), std::move(document), "", user, seen);
    });
    // RolledBackTo reads the number back out of this summary, so both have to use the same prefix.
    return Save(std::move(held), std::move(change), fmt::format("{}{}", kRollback, version)).currentVersion;
}

// The table's name goes into the statement as text, so it has to be a fixed one from the code,
// with the columns workflow_id and user. Without the `exists` part, rows whose workflow is deleted
// would get null as their user, and unchanged rows would be written, too.
void NameAuthors(storage::Connection& connection, std::string_view table) {
    connection.Execute(
        fmt::format("update {0} set `user`=(select w.`user` from workflow w where w.id={0}.workflow_id) "
                    "where exists (select 1 from workflow w where w.id={0}.workflow_id and w.`user`<>{0}.`user`)",
                    table));
}

// The time of its last change stays, too.
void WorkflowSaver::PassOn(storage::Connection& connection) {
    // Writes straight to the caller's connection, without a new version and without Prepare, Check
    // or Follow. The new owner is the user in the project's row.
    connection.Execute(
        "update workflow set `user`=(select p.`user` from project p where p.uuid=workflow.project) where " +
        accounts::HasLeft("workflow.project", "workflow.`user`"));
    // After the workflows, so that a binding can take the new owner from their rows.
    for (Binding* binding : bindings_) binding->PassOn(connection);
}

}  // namespace workflows
