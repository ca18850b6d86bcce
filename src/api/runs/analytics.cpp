/*
 * Answers the routes that show how a project's workflows run: totals and recent errors, counts per
 * day, and figures per node. Register enters the handlers; they pass the caller's project on to
 * the archive or the workflows, or compare it as NodeHeat does, and pack what comes back into an
 * answer for JSON. Counts by day need their dates first, as the answer's own list of dates is what
 * the query asks for. The node routes share kept_, so their keys have to differ wherever their
 * answers do.
 */
#include "api/runs/analytics.h"

#include <fmt/format.h>

#include <algorithm>
#include <numeric>

#include "api/frame/days.h"
#include "api/frame/routes.h"
#include "runs/history/archive.h"
#include "runs/history/date_range.h"
#include "workflows/workflows.h"

namespace api {

namespace {

using base::codes::kInternal;
using base::codes::kInvalidParams;
using base::codes::kPermissionDenied;

constexpr std::int64_t kRecentErrors = 10;

struct TrendRequest {
    std::string trendRange;
    std::int64_t workflowId = 0;  // 0: all of the project
};
BOOST_DESCRIBE_STRUCT(TrendRequest, (), (trendRange, workflowId))

struct RecentError {
    std::string workflowName;
    std::string errorMsg;
    std::string execTime;
    double duration = 0;  // seconds
};
BOOST_DESCRIBE_STRUCT(RecentError, (), (workflowName, errorMsg, execTime, duration))

struct Overview {
    std::int64_t running = 0;
    std::int64_t completed = 0;
    std::int64_t error = 0;
    std::int64_t pending = 0;
    std::int64_t totalExecutions = 0;
    std::int64_t todayExecutions = 0;
    double successRate = 0;  // percent
    double avgDuration = 0;  // seconds
    double maxDuration = 0;
    std::vector<std::string> trendDates;
    std::vector<std::int64_t> trendDone;
    std::vector<std::int64_t> trendError;
    std::vector<RecentError> recentErrors;
};
BOOST_DESCRIBE_STRUCT(Overview, (),
                      (running, completed, error, pending, totalExecutions, todayExecutions, successRate, avgDuration,
                       maxDuration, trendDates, trendDone, trendError, recentErrors))

struct ProjectDays {
    // Has to be filled before Count, which asks for just these days and moves the counts in beside
    // them.
    std::vector<std::string> dates;
    std::vector<std::int64_t> doneCounts;
    std::vector<std::int64_t> errorCounts;
    std::int64_t totalDone = 0;
    std::int64_t totalError = 0;
};
BOOST_DESCRIBE_STRUCT(ProjectDays, (), (dates, doneCounts, errorCounts, totalDone, totalError))

struct WorkflowDays {
    std::vector<std::string> dates;
    std::vector<std::int64_t> doneCounts;
    std::vector<std::int64_t> errorCounts;
    std::int64_t workflowId = 0;
    std::string name;
    std::int64_t totalDone = 0;
    std::int64_t totalError = 0;
};
BOOST_DESCRIBE_STRUCT(WorkflowDays, (), (dates, doneCounts, errorCounts, workflowId, name, totalDone, totalError))

struct PickerRequest {
    std::vector<std::string> triggerApps;
    std::string engine;
};
BOOST_DESCRIBE_STRUCT(PickerRequest, (), (triggerApps, engine))

struct PickerItem {
    std::int64_t value = 0;
    std::string label;
};
BOOST_DESCRIBE_STRUCT(PickerItem, (), (value, label))

struct NodeRequest {
    std::int64_t workflowId = 0;
    std::string nodeId;
};
BOOST_DESCRIBE_STRUCT(NodeRequest, (), (workflowId, nodeId))

struct WorkflowId {
    std::int64_t workflowId = 0;
};
BOOST_DESCRIBE_STRUCT(WorkflowId, (), (workflowId))

struct AppInstStatus {
    std::int64_t finished = 0;
    std::int64_t running = 0;
    std::int64_t error = 0;
};
BOOST_DESCRIBE_STRUCT(AppInstStatus, (), (finished, running, error))

struct Heat {
    // All three maps have the same keys, the instId of each app in the workflow's document.
    std::map<std::string, std::int64_t> nodeIdToDoingCnt;
    std::map<std::string, std::int64_t> nodeIdToCost;
    std::map<std::string, std::string> nodeIdToColor;
};
BOOST_DESCRIBE_STRUCT(Heat, (), (nodeIdToDoingCnt, nodeIdToCost, nodeIdToColor))

// Cut, not rounded.
double SecondsInTenths(std::int64_t milliseconds) {
    // Integer division drops the rest: 1290 milliseconds are 12 tenths, so 1.2 seconds and not
    // 1.3.
    const std::int64_t tenths = milliseconds / 100;
    return static_cast<double>(tenths) / 10;
}

RecentError Show(const runs::StoredExecution& run) {
    // Unlike the overview's average and maximum, this keeps the milliseconds: 1290 becomes 1.29.
    // The message is the same for every run.
    const std::int64_t milliseconds = runs::Duration(run.startAt, run.endAt).count();
    return {.workflowName = run.name,
            .errorMsg = "execution error",
            .execTime = base::SecondsText(run.createAt),
            .duration = static_cast<double>(milliseconds) / 1000};
}

// Each known range begins so many days before today, so "24h" asks from yesterday's date on and
// covers calendar days, not the last 24 hours. An unknown range isn't refused here, but handed on
// as two empty dates, which leaves the choice to GetDateRange.
std::vector<std::string> TrendDates(const std::string& range) {
    if (range.empty() || range == "24h") return runs::GetDateRange(runs::DateDaysAgo(1), runs::DateDaysAgo(0));
    if (range == "7d") return runs::GetDateRange(runs::DateDaysAgo(7), runs::DateDaysAgo(0));
    if (range == "30d") return runs::GetDateRange(runs::DateDaysAgo(30), runs::DateDaysAgo(0));
    return runs::GetDateRange("", "");
}

// Adds the counts to an answer that has its dates: ProjectDays or WorkflowDays.
template <class Days>
Result Count(runs::RunCounts& counts, const std::string& project, std::int64_t workflow_id, Days answer) {
    runs::EndedCounts ended = counts.CountEnded(project, workflow_id, answer.dates);
    // The sums come before the moves, which take the vectors' contents away. Without any counts
    // they are 0, since std::reduce starts from a zero.
    answer.totalDone = std::reduce(ended.done.begin(), ended.done.end());
    answer.totalError = std::reduce(ended.error.begin(), ended.error.end());
    answer.doneCounts = std::move(ended.done);
    answer.errorCounts = std::move(ended.error);
    return Ok(answer);
}

// From pale to deep red, in five equal steps from nothing to the highest cost.
std::string Color(std::int64_t cost, std::int64_t highest) {
    // For a highest cost of 100 the step is 20: costs up to 20, 40 and 60 get the three middle
    // colours, and those above 60 the deepest. Below 5 the step is 0, so each positive cost gets
    // the deepest.
    const std::int64_t step = highest / 5;
    if (cost <= 0) return "#FFF6F6";
    if (cost <= step) return "#FAB9B9";
    if (cost <= 2 * step) return "#FB8383";
    if (cost <= 3 * step) return "#FA5050";
    return "#FA1212";
}

}  // namespace

void AnalyticsApi::Register(Routes& routes) {
    routes.Post("/workflow/run_overview", Right::Read, [this](const Caller& caller, const TrendRequest& request) {
        return RunOverview(caller.project, request.workflowId, request.trendRange);
    });

    routes.Post("/workflow/total_list", Right::Read, [this](const Caller& caller, const PickerRequest& request) {
        std::vector<PickerItem> list;
        for (const auto& workflow : workflows_.WorkflowList(caller.project, request.triggerApps, request.engine))
            list.push_back({workflow.id, workflow.name});
        return Ok(json::Object{{"list", json::ToValue(list)}});
    });

    RegisterDays(routes);
    RegisterNodes(routes);
}

Result AnalyticsApi::RunOverview(const std::string& project, std::int64_t workflow_id, const std::string& trend_range) {
    const runs::StoredCounts stored = archive_.runCounts.CountStored(project, workflow_id);
    // Only the trend follows trend_range. These totals come from CountStored, which isn't told the
    // range, so they needn't agree with the sums of the trend.
    Overview overview{.running = stored.Of(runs::Status::Doing),
                      .completed = stored.Of(runs::Status::Done),
                      .error = stored.Of(runs::Status::Error),
                      .pending = stored.Of(runs::Status::Todo),
                      .totalExecutions = stored.Total(),
                      .todayExecutions = stored.today,
                      .successRate = stored.SuccessRate(),
                      .avgDuration = SecondsInTenths(stored.AverageTime()),
                      .maxDuration = SecondsInTenths(stored.longest),
                      .trendDates = TrendDates(trend_range)};
    for (const runs::StoredExecution& run :
         archive_.history.GetRecentErrorExecutions(project, workflow_id, kRecentErrors))
        overview.recentErrors.push_back(Show(run));
    runs::EndedCounts trend = archive_.runCounts.CountEnded(project, workflow_id, overview.trendDates);
    overview.trendDone = std::move(trend.done);
    overview.trendError = std::move(trend.error);
    return Ok(overview);
}

void AnalyticsApi::RegisterDays(Routes& routes) {
    routes.Post("/workflow/daily_total_exec_count", Right::Read,
                [this](const Caller& caller, const DaysRequest& request) {
                    return Count(archive_.runCounts, caller.project, 0, ProjectDays{.dates = DatesOf(request)});
                });

    routes.Post("/workflow/daily_exec_count", Right::Read, [this](const Caller& caller, const DaysRequest& request) {
        // Without an id the latest workflow is taken, and the answer names the one chosen. The
        // project goes into both lookups, so the id alone doesn't decide.
        const auto workflow = request.workflowId != 0
                                  ? workflows_.GetWorkflowByProject(request.workflowId, caller.project)
                                  : workflows_.GetLatestWorkflow(caller.project, {});
        // Finding no workflow is no error here: the answer has an id of 0, an empty name and no
        // days.
        if (!workflow) return Ok(WorkflowDays{});
        return Count(archive_.runCounts, caller.project, workflow->id,
                     WorkflowDays{.dates = DatesOf(request), .workflowId = workflow->id, .name = workflow->name});
    });
}

void AnalyticsApi::RegisterNodes(Routes& routes) {
    routes.Post(
        "/workflow/running_appinst_count", Right::Read,
        [this](const Caller& caller, const WorkflowId& request) { return NodeHeat(caller, request.workflowId); });

    routes.Post("/workflow/appinst_cost_info", Right::Read, [this](const Caller& caller, const NodeRequest& request) {
        // The project is part of the key, so an answer kept for one project can't reach another
        // that sends the same workflow id. The prefix parts it from the status answer for the same
        // node.
        return kept_.Get(fmt::format("cost/{}/{}/{}", caller.project, request.workflowId, request.nodeId), [&] {
            return Ok(archive_.nodeFigures.GetAppInstCostInfo(caller.project, request.workflowId, request.nodeId));
        });
    });

    routes.Post("/workflow/appinst_status_info", Right::Read, [this](const Caller& caller, const NodeRequest& request) {
        return kept_.Get(fmt::format("status/{}/{}/{}", caller.project, request.workflowId, request.nodeId), [&] {
            const auto info =
                archive_.nodeFigures.GetAppInstStatusInfo(caller.project, request.workflowId, request.nodeId);
            return Ok(AppInstStatus{.finished = info.finished, .running = info.running, .error = info.error});
        });
    });
}

Result AnalyticsApi::NodeHeat(const Caller& caller, std::int64_t workflow_id) {
    // This lookup takes the id alone, so the check of the project below is what keeps callers to
    // their own workflows. The checks stand before kept_.Get and so run for each request, even if
    // an answer is kept already.
    const auto document = workflows_.GetWorkflowData(workflow_id);
    if (!document) throw base::Error(kInternal, std::string(kInternal), "no such workflow");
    if (document->project != caller.project) throw base::Error(kPermissionDenied);
    if (document->engine != runs::kStandard) throw caller.Refusal(kInvalidParams, "notice_only_support_std_engine");
    // The key can do without the project, since the check above lets only callers from the
    // workflow's own project come this far.
    return kept_.Get(fmt::format("heat/{}", workflow_id), [&] {
        auto totals = archive_.nodeFigures.GetNodeTotals(caller.project, workflow_id);
        Heat heat;
        std::int64_t highest = 0;
        for (const workflows::AppData& app : document->apps) {
            // Indexing adds an empty entry for a node that has no totals yet, so each app of the
            // document gets a count, a cost and a colour. Totals of nodes that aren't in the
            // document are passed over.
            runs::NodeTotals& node = totals[app.instId];
            heat.nodeIdToDoingCnt[app.instId] = node.byStatus[std::string(Text(runs::Status::Doing))];
            const auto cost = static_cast<std::int64_t>(node.Average());
            heat.nodeIdToCost[app.instId] = cost;
            highest = std::max(highest, cost);
        }
        // The colours need a second loop, as the highest cost is known only after the first. With
        // costs of 0, 30 and 50 the step is 10, which gives the palest, the fourth and the deepest
        // of the five colours.
        for (const auto& [node, cost] : heat.nodeIdToCost) heat.nodeIdToColor[node] = Color(cost, highest);
        return Ok(heat);
    });
}

}  // namespace api
