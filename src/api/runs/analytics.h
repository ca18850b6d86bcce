/*
 * Holds the workflows and the run archive by reference, so both have to outlive the object and any
 * route that calls into it, with one cache of results beside them; after construction, Register is
 * the only public step.
 */
#pragma once

#include "api/frame/reply.h"
#include "base/cache/adaptive_cache.h"

namespace runs {
struct Archive;
}
namespace workflows {
class Workflows;
}

namespace api {

class Routes;
struct Caller;

// The figures of the dashboard and of single workflows.
class AnalyticsApi {
public:
    AnalyticsApi(workflows::Workflows& workflows, runs::Archive& archive) : workflows_(workflows), archive_(archive) {}

    void Register(Routes& routes);

private:
    void RegisterDays(Routes& routes);
    void RegisterNodes(Routes& routes);
    Result RunOverview(const std::string& project, std::int64_t workflow_id, const std::string& trend_range);
    Result NodeHeat(const Caller& caller, std::int64_t workflow_id);

    workflows::Workflows& workflows_;
    runs::Archive& archive_;
    base::AdaptiveCache<Result> kept_;
};

}  // namespace api
