/*
 * Lists, counts, pauses, resumes and purges the runs of a project and keeps its log settings.
 * Register binds the list and change routes twice, under /execution/ and /job/, and the retention
 * routes once. A list request becomes a filter, the archive returns a page, and RunList adds the
 * trace counts and, for the stored list, the links between repeated runs. The handlers hold a
 * pointer to the HistoryApi object, so it has to outlive the routes.
 */
#include "api/runs/history.h"

#include <fmt/format.h>

#include "agents/traces/agent_traces.h"
#include "api/frame/paging.h"
#include "api/frame/routes.h"
#include "base/log/log.h"
#include "config/settings.h"
#include "runs/history/archive.h"
#include "runs/runs.h"

namespace api {

namespace {

using base::codes::kInternal;
using base::codes::kInvalidParams;
using base::codes::kNotExist;
using base::codes::kPermissionDenied;
using runs::Status;

struct Counts {
    std::int64_t todoCnt = 0;
    std::int64_t doingCnt = 0;
    std::int64_t doneCnt = 0;
    std::int64_t errCnt = 0;
    std::int64_t pauseCnt = 0;
    std::int64_t stopCnt = 0;
    std::int64_t stoppingCnt = 0;
    std::int64_t resumeCnt = 0;
};
BOOST_DESCRIBE_STRUCT(Counts, (), (todoCnt, doingCnt, doneCnt, errCnt, pauseCnt, stopCnt, stoppingCnt, resumeCnt))

// The editor names moments in UTC. Rows hold local times as text, and older callers send such.
std::string LocalText(const std::string& moment) {
    const base::Time time = base::TimeFromRfc3339(moment);
    // A default time is taken as a sign that the text isn't RFC 3339, so a local time passes
    // through unchanged.
    return time == base::Time{} ? moment : base::TimeText(time);
}

struct RunListRequest : Paging {
    std::int64_t workflowId = 0;
    std::vector<std::string> status;  // only the first one counts
    std::vector<std::string> moreStatus;
    std::string startAt;
    std::string endAt;
    std::string endedFrom;
    std::string endedTo;
    std::string keyword;

    // Runs are searched by whole messages, too.
    static constexpr TextMember kTexts[] = {{"keyword", TextKind::Any}};

    // The project comes from the caller, so a request can't search another one. Both periods go
    // through LocalText, the one of the starts and the one of the ends. Of a status list with two
    // entries only the first reaches the filter, while moreStatus is passed on whole.
    runs::ExecutionFilter Filter(const Caller& caller) const {
        return {.project = caller.project,
                .status = status.empty() ? "" : status.front(),
                .with = {.workflowId = workflowId},
                .period = {LocalText(startAt), LocalText(endAt)},
                .ended = {LocalText(endedFrom), LocalText(endedTo)},
                .keyword = keyword,
                .limit = limit,
                .offset = offset,
                .moreStatus = moreStatus};
    }
};
BOOST_DESCRIBE_STRUCT(RunListRequest, (Paging),
                      (workflowId, status, moreStatus, startAt, endAt, endedFrom, endedTo, keyword))

struct RunMark {
    std::string uid;
    std::string engine;
};
BOOST_DESCRIBE_STRUCT(RunMark, (), (uid, engine))

std::string CostText(base::Time start, base::Time end) {
    // An end before the start counts as no time. A cost of 999 gives "999(ms)", 1000 gives
    // "1.000(s)" and 1234 gives "1.234(s)".
    const std::int64_t cost = (end - start).count();
    if (cost < 0) return "0(s)";
    if (cost < 1000) return fmt::format("{}(ms)", cost);
    return fmt::format("{:.3f}(s)", static_cast<double>(cost) / 1000);
}

// How many agents have worked in each of the runs. A list is worth more than these counts.
std::map<std::string, std::int64_t> CountTraces(agents::AgentTraces& traces, const std::string& project,
                                                const std::vector<std::string>& runs) {
    try {
        return traces.CountAgentTracesByExecutions(project, runs);
    } catch (const base::Error& error) {
        // The failure ends here: the empty map makes RunList show 0 traces for each run, and the
        // list itself still goes out.
        base::log::Warning("can't count the traces of runs: {} {}", error.what(), error.Cause());
        return {};
    }
}

// All members of its record, and in between what only this answer tells.
json::Object Show(runs::ListedExecution run, std::int64_t agent_traces) {
    const bool is_open = run.status == Text(Status::Todo) || run.status == Text(Status::Doing);
    if (is_open) run.endAt = {};
    const json::Value record = json::ToValue(run);
    json::Object shown;
    // The object keeps the order of insertion, so each extra member lands right behind the one it
    // follows: enabled after status, cost after endAt, agentTraceCount after engine. If the record
    // lost one of these three members, the extra one would vanish with it.
    for (const auto& member : record.as_object()) {
        shown.insert(member);
        if (member.key() == "status") shown["enabled"] = false;
        if (member.key() == "endAt") shown["cost"] = is_open ? "-" : CostText(run.startAt, run.endAt);
        if (member.key() == "engine") shown["agentTraceCount"] = agent_traces;
    }
    return shown;
}

// Keeps the order of the page. The traces and the links are then asked for these runs only.
std::vector<std::string> UidsOf(const accounts::Page<runs::ListedExecution>& page) {
    std::vector<std::string> uids;
    for (const runs::ListedExecution& run : page.list) uids.push_back(run.uid);
    return uids;
}

// `workflow_id` is what the caller asked for, `left_out` are members that this list doesn't have.
Result RunList(agents::AgentTraces& traces, const std::string& project, std::int64_t workflow_id,
               const accounts::Page<runs::ListedExecution>& page,
               const std::map<std::string, runs::Repetitions::Links>& repetitions = {},
               std::initializer_list<std::string_view> left_out = {}) {
    // Not const, because counts[run.uid] below puts in 0 for a run that has no entry.
    auto counts = CountTraces(traces, project, UidsOf(page));
    json::Array list;
    for (const runs::ListedExecution& run : page.list) {
        json::Object shown = Show(run, counts[run.uid]);
        // This has to come after Show, which is what adds "enabled". stable_erase keeps the other
        // members in order, where a plain erase would move the last one into the gap.
        for (const std::string_view member : left_out) shown.stable_erase(member);
        // A run without links gets neither of the two members, instead of empty ones.
        if (const auto links = repetitions.find(run.uid); links != repetitions.end()) {
            shown["repeats"] = links->second.repeats;
            shown["repeatedBy"] = links->second.repeatedBy;
        }
        list.push_back(std::move(shown));
    }
    return {json::Object{{"workflowId", workflow_id}, {"total", page.total}, {"list", std::move(list)}}};
}

}  // namespace

void HistoryApi::Register(Routes& routes) {
    for (const std::string family : {"/execution/", "/job/"}) {
        RegisterLists(routes, family);
        RegisterChanges(routes, family);
    }
    RegisterRetention(routes);
}

void HistoryApi::RegisterLists(Routes& routes, const std::string& family) {
    routes.Post(family + "info", Right::Read, [this](const Caller& caller) {
        // The right to read lets the request in, but isn't enough: a caller who doesn't own the
        // project is turned down before anything is counted.
        if (!caller.OwnsProject()) throw base::Error(kPermissionDenied);
        const runs::StoredCounts stored = archive_.runCounts.CountStored(caller.project);
        return Ok(Counts{.todoCnt = stored.Of(Status::Todo),
                         .doingCnt = stored.Of(Status::Doing),
                         .doneCnt = stored.Of(Status::Done),
                         .errCnt = stored.Of(Status::Error),
                         .pauseCnt = stored.Of(Status::Pause),
                         .stopCnt = stored.Of(Status::Stop),
                         .stoppingCnt = stored.Of(Status::Stopping),
                         .resumeCnt = stored.Of(Status::Resume)});
    });

    routes.Post(family + "list", Right::Read, [this](const Caller& caller, const RunListRequest& request) {
        // The search looks into the runs' values, so it would give a masked one away letter by letter.
        if (!request.keyword.empty() && !caller.MayWrite())
            throw caller.Refusal(kPermissionDenied, "notice_permission_deny");
        const auto page = archive_.history.GetExecutionList(request.Filter(caller));
        Result answer = RunList(traces_, caller.project, request.workflowId, page,
                                archive_.repetitions.LinksOf(caller.project, UidsOf(page)));
        // An older run is found by its uid alone.
        if (settings_.enableSplitTable) answer.value->as_object()["latestWeeksOnly"] = true;
        return answer;
    });

    // Takes the same request as the list above and answers in the same form, but reads from the
    // fast log, passes no repetition links and drops two members.
    routes.Post(family + "fast_list", Right::Read, [this](const Caller& caller, const RunListRequest& request) {
        return RunList(traces_, caller.project, request.workflowId,
                       archive_.fastLog.GetAllFastExecutionLogCache(request.Filter(caller)), {},
                       {"enabled", "executor"});
    });
}

void HistoryApi::RegisterChanges(Routes& routes, const std::string& family) {
    // Shared by pause and resume, which differ in the flag and in the code for an unknown run. The
    // run is looked up in the caller's project first and the engine name is checked next, so
    // SetPaused is reached only if both are in order.
    const auto mark = [this](const Caller& caller, const RunMark& request, bool paused, std::string_view unknown) {
        if (!runs_.Reader().GetExecutionById(caller.project, request.uid)) throw base::Error(unknown);
        if (request.engine != runs::kFast && request.engine != runs::kStandard)
            throw base::Error(kInternal, std::string(kInternal), "invalid engine");
        runs_.SetPaused(caller.project, request.uid, paused);
        return Ok();
    };
    // mark is copied into the handler: a reference to this local would dangle once RegisterChanges
    // returns.
    routes.Post(family + "pause", Right::Write, [mark](const Caller& caller, const RunMark& request) {
        return mark(caller, request, true, kNotExist);
    });
    // An unknown run ends in kPermissionDenied here, but in kNotExist for pause, so a client can't
    // treat the two codes alike.
    routes.Post(family + "resume", Right::Write, [mark](const Caller& caller, const RunMark& request) {
        return mark(caller, request, false, kPermissionDenied);
    });

    routes.Post(family + "delete_all", Right::Administrator, [this] {
        // With this setting on, nothing is deleted, yet the reply is Ok all the same.
        if (!settings_.isCloudQuenriftHost) archive_.purge.DeleteAllExecution();
        return Ok();
    });
}

void HistoryApi::RegisterRetention(Routes& routes) {
    routes.Post("/user/get_log_config", Right::Read,
                [this](const Caller& caller) { return Ok(archive_.retention.GetLogConfig(caller.project)); });

    routes.Post("/user/set_log_config", Right::Write, [this](const Caller& caller, const runs::LogConfig& request) {
        // Checked before anything is stored, so a refused request leaves the present settings as
        // they are.
        if (!request.IsValid()) throw caller.Refusal(kInvalidParams, "notice_invalid_days");
        archive_.retention.AddOrUpdateLogConfig(caller.project, request);
        return Ok();
    });
}

}  // namespace api
