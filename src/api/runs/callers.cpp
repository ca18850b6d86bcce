/*
 * Counts the calls of one workflow by country, and fetches the database that this needs. Register
 * binds three routes: two go through the methods below, while the progress route asks places_
 * directly. A count request first checks that the database is there, then picks a workflow, counts
 * its callers and fills one entry for each country of the country list. A missing database or
 * workflow doesn't end in an error, but in an answer with a notice or an empty list.
 */
#include "api/runs/callers.h"

#include "accounts/messages/messages.h"
#include "api/frame/days.h"
#include "api/frame/routes.h"
#include "runs/history/run_counts.h"
#include "runs/places/caller_places.h"
#include "runs/places/countries.h"
#include "workflows/workflows.h"

namespace api {
namespace {

struct GeoItem {
    std::string name;
    std::int64_t value = 0;
    std::string code;
    std::string number;
};
// Boost.Describe knows only the members named here, so a new member has to be added to this list,
// too.
BOOST_DESCRIBE_STRUCT(GeoItem, (), (name, value, code, number))

struct CountryCounts {
    std::vector<GeoItem> list;
    std::string name;
    std::string notice;
    std::int64_t workflowId = 0;
    std::int64_t pieceValue = 0;  // a fifth of the calls from the last country that has some
    std::string lastUpdateTime;   // by the server's clock
    base::Time updateAt;
};
BOOST_DESCRIBE_STRUCT(CountryCounts, (), (list, name, notice, workflowId, pieceValue, lastUpdateTime, updateAt))

struct Downloaded {
    bool success = false;
    std::string message;
    std::string path;
};
BOOST_DESCRIBE_STRUCT(Downloaded, (), (success, message, path))

}  // namespace

void CallersApi::Register(Routes& routes) {
    routes.Post("/workflow/geo_country_count", Right::Read,
                [this](const Caller& caller, const DaysRequest& request) { return GeoCountryCount(caller, request); });
    routes.Post("/workflow/geo_download_mmdb", Right::Administrator,
                [this](const Caller& caller) { return GeoDownloadMmdb(caller); });
    routes.Post("/workflow/geo_download_progress", Right::Read, [this] { return Ok(places_.GetProgress()); });
}

Result CallersApi::GeoCountryCount(const Caller& caller, const DaysRequest& request) {
    CountryCounts answer;
    // A missing database doesn't end the request: the notice goes into the answer and is left as a
    // message for the user, then the counting goes on.
    if (!places_.HasDatabase()) {
        answer.notice = caller.Text("notice_geolite2_file_not_exist", places_.File().parent_path().native()) + " " +
                        places_.DownloadUrl();
        messages_.AddOrUpdateMessage({.project = caller.project,
                                      .user = caller.user,
                                      .type = caller.Text("product"),
                                      .title = caller.Text("notice_limit_to_visit_map_usage"),
                                      .content = answer.notice});
    }
    // With a workflowId of 0 or less, GetLatestWorkflow picks one instead. Either way the project
    // comes from the caller, not from the request.
    const auto workflow = request.workflowId > 0
                              ? workflows_.GetWorkflowByProject(request.workflowId, caller.project)
                              : workflows_.GetLatestWorkflow(caller.project, {"async-api", "sync-api", "form-trigger"});
    // The answer may carry the notice already, so it goes out as it stands, with an empty list and
    // workflowId 0.
    if (!workflow) return Ok(answer);
    const auto counts = counts_.CountCallers(caller.project, workflow->id, DatesOf(request));
    answer.name = workflow->name;
    answer.workflowId = workflow->id;
    answer.pieceValue = 20;
    answer.lastUpdateTime = base::SecondsText(counts.updateAt);
    answer.updateAt = counts.updateAt;
    for (const runs::Country& country : runs::MaxMindCountryList()) {
        const auto count = counts.byCountry.find(std::string(country.name));
        const std::int64_t value = count == counts.byCountry.end() ? 0 : count->second;
        // Integer division, and a later country overrides an earlier one: 12 calls and then 40
        // leave 40 / 5 = 8. Counts up to 5 change nothing, so 20 stays if no country has more.
        if (value > 5) answer.pieceValue = value / 5;
        answer.list.push_back(
            {std::string(country.name), value, std::string(country.code), std::string(country.number)});
    }
    return Ok(answer);
}

// A download that is already running and one that throws both come back as an Ok reply with
// success false, so the client has to look at that member.
Result CallersApi::GeoDownloadMmdb(const Caller& caller) {
    try {
        if (!places_.Download()) return Ok(Downloaded{.message = caller.Text("notice_geolite2_already_downloading")});
    } catch (const std::exception& error) {
        return Ok(Downloaded{.message = caller.Text("notice_geolite2_download_failed", error.what())});
    }
    return Ok(Downloaded{
        .success = true, .message = caller.Text("notice_geolite2_download_success"), .path = places_.File().native()});
}

}  // namespace api
