/*
 * Keeps four references and owns nothing behind them, so messages, workflows, counts and places
 * have to outlive the object; after construction Register is the only public step, and the two
 * private methods each answer one kind of request with a Result.
 */
#pragma once

#include "api/frame/reply.h"

namespace accounts {
class Messages;
}
namespace runs {
class CallerPlaces;
class RunCounts;
}  // namespace runs
namespace workflows {
class Workflows;
}

namespace api {

class Routes;
struct Caller;
struct DaysRequest;

// From which countries workflows are called.
class CallersApi {
public:
    CallersApi(accounts::Messages& messages, workflows::Workflows& workflows, runs::RunCounts& counts,
               runs::CallerPlaces& places)
        : messages_(messages), workflows_(workflows), counts_(counts), places_(places) {}

    void Register(Routes& routes);

private:
    Result GeoCountryCount(const Caller& caller, const DaysRequest& request);
    Result GeoDownloadMmdb(const Caller& caller);

    accounts::Messages& messages_;
    workflows::Workflows& workflows_;
    runs::RunCounts& counts_;
    runs::CallerPlaces& places_;
};

}  // namespace api
