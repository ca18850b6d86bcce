/*
 * Starts a run once more from its stored record, and tells beforehand which of its nodes have
 * acted. The repetition route reads a run, its links and its worked nodes; the retry route checks
 * the length of the key and calls Repeat. Repeat looks for a run already started with this key,
 * and otherwise creates one, with a hook that writes the link between the old and the new run.
 * /execution/ and /job/ lead to the same code.
 */
#include "api/runs/repetitions.h"

#include <algorithm>

#include "api/frame/routes.h"
#include "runs/history/archive.h"
#include "runs/runs.h"
#include "workflows/document/node_types.h"
#include "workspace/forms/form_tasks.h"

namespace api {

namespace {

using base::codes::kInternal;
using base::codes::kInvalidParams;
using base::codes::kNotExist;

// In bytes, not letters: 64 ASCII letters pass, while 33 letters of two bytes each make 66 and are
// refused.
constexpr std::size_t kMaxKey = 64;

struct RunId {
    std::string uid;
};
BOOST_DESCRIBE_STRUCT(RunId, (), (uid))

struct RepeatRequest {
    std::string uid;
    std::string key;  // calls with the same one start one run, however many arrive
};
BOOST_DESCRIBE_STRUCT(RepeatRequest, (), (uid, key))

struct WorkedNode {
    std::string instId;
    std::string name;
    bool failed = false;  // what it was to do may have been done all the same
};
BOOST_DESCRIBE_STRUCT(WorkedNode, (), (instId, name, failed))

// In front of a failed pass, others may have gone well.
bool HasOnlyFailed(const workflows::AppRuntimeData& runtime, std::int64_t earlier) {
    // With one output or none, the status alone decides. With two outputs, two failed passes give
    // true and one gives false. If there are earlier passes the answer is false, because their
    // outputs aren't among these.
    const std::size_t passes = runtime.output.size();
    return runtime.status == Text(runs::Status::Error) && earlier == 0 &&
           (passes <= 1 || runtime.failedPasses.size() == passes);
}

// The nodes that have done something besides computing, or have told somebody: all this happens once more.
std::vector<WorkedNode> WorkedNodes(const workflows::NodeTypes& types, const runs::Snapshot& run) {
    std::vector<WorkedNode> worked;
    // Counted by index, because run.earlier holds the number for a node at the same position as
    // apps holds the node.
    for (std::size_t node = 0; node < run.document.apps.size(); ++node) {
        const workflows::AppData& app = run.document.apps[node];
        const workflows::NodeType& type = types.Traits(app.template_);
        // A node that starts runs is left out even if it has an effect. The others must also have
        // begun, which the start time in their runtime data shows.
        const bool acts = !type.starts && (!type.effect.empty() || !type.repliesTo.empty());
        if (!acts || app.isIgnore || !app.runtime || app.runtime->startAt.empty()) continue;
        worked.push_back({app.instId, app.name, HasOnlyFailed(*app.runtime, run.earlier[node])});
    }
    return worked;
}

}  // namespace

void RepetitionApi::Register(Routes& routes) {
    for (const std::string family : {"/execution/", "/job/"}) {
        routes.Post(family + "repetition", Right::Read, [this](const Caller& caller, const RunId& request) {
            const auto run = runs_.Reader().GetExecutionById(caller.project, request.uid, runs::Detail::Document);
            if (!run) throw base::Error(kNotExist);
            // For a run without links the index operator puts in an empty entry, so the answer has
            // both members anyway.
            const auto links = archive_.repetitions.LinksOf(caller.project, {request.uid})[request.uid];
            return Ok(json::Object{{"repeats", links.repeats},
                                   {"repeatedBy", links.repeatedBy},
                                   {"worked", json::ToValue(WorkedNodes(types_, *run))}});
        });

        routes.Post(family + "retry", Right::Write, [this](const Caller& caller, const RepeatRequest& request) {
            if (request.key.size() > kMaxKey) throw base::Error(kInvalidParams, "the key is longer than 64 bytes");
            return Ok(RunId{Repeat(caller, request.uid, request.key)});
        });
    }
}

// Returns the uid of the new run, or of the one that an earlier call with the same key has
// started. Without a key nothing is looked up, so calling twice can start two runs.
std::string RepetitionApi::Repeat(const Caller& caller, const std::string& uid, const std::string& key) {
    const auto run = runs_.Reader().GetExecutionById(caller.project, uid, runs::Detail::Document);
    if (!run) throw base::Error(kNotExist);
    const auto find_started = [&] {
        return key.empty() ? std::nullopt : archive_.repetitions.FindStarted(caller.project, uid, key);
    };
    if (const auto started = find_started()) return *started;

    runs::StartRequest again = runs::RepetitionOf(*run);
    // Holds references to uid, key and run, so it may only be called while Repeat is still at
    // work. Without a key the new uid serves as startKey, so such repeats don't share one.
    again.extraWrite = [&](storage::Connection& connection, const std::string& new_uid) {
        runs::Repetition repetition{.uid = new_uid, .repeats = uid, .startKey = key.empty() ? new_uid : key};
        connection.Insert(repetition);
        // Its first node hands on who has submitted what.
        if (run->execution.triggerApp == workspace::kFormTrigger)
            workspace::FormTasks::CopyStart(connection, uid, new_uid);
    };
    // Only with a key can a later call find the run again through FindStarted.
    if (!key.empty()) again.ifUnclear = runs::IfUnclear::KeepIt;
    try {
        const std::string started = runs_.CreateExecution(std::move(again));
        return started.empty() ? find_started().value_or("") : started;
    } catch (const base::Error& error) {
        // Another call with this key was quicker.
        if (const auto started = find_started()) return *started;
        // kNotExist gets a message of its own; other errors become kInternal, but keep their text
        // and cause.
        if (error.Code() == kNotExist) throw caller.Refusal(kInternal, "notice_run_without_workflow");
        throw base::Error(kInternal, error.what(), error.Cause());
    }
}

}  // namespace api
