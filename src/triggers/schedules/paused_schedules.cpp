/*
 * Compares the stored `pause_told` marks with the projects that are deserted now. Both groups of
 * rows come from one read: marks that no longer hold are cleared, while schedules that newly pause
 * are grouped by owner, told in one notice for each owner and then marked row by row. The mark
 * outlives the process, so a later call doesn't tell the same pause again.
 */
#include "triggers/schedules/paused_schedules.h"

#include <map>
#include <string>
#include <vector>

#include "accounts/accounts.h"
#include "accounts/administrators.h"
#include "accounts/projects/projects.h"
#include "base/log/log.h"
#include "base/text/utf8.h"
#include "triggers/schedules/crontab.h"

namespace triggers {
namespace {

// As many as a notice's title has room for.
std::string SomeNames(const std::vector<Crontab>& schedules) {
    constexpr std::size_t kMaxNames = 3;
    std::string names;
    for (std::size_t at = 0; at < schedules.size(); ++at) {
        if (at > 0) names += ", ";
        // A fourth name turns the rest into an ellipsis: "a, b, c, …".
        if (at == kMaxNames) return names + "…";
        names += base::FirstCharacters(schedules[at].name, 80);
    }
    return names;
}

}  // namespace

void PausedSchedules::StopLeftWork() {
    static const std::string deserted = accounts::IsDeserted("crontab.project");
    const auto [has_ended, begun] = databases_.Main().Read([](storage::Connection& connection) {
        return std::pair(connection.Count<Crontab>("where pause_told=? and not (" + deserted + ")", true) > 0,
                         connection.Select<Crontab>(
                             "where pause_told=? and enabled=? and workflow_id in (select id from workflow where "
                             "enabled=?) and " +
                                 deserted + " order by workflow_id",
                             false, true, true));
    });
    // Clearing the mark lets a later pause of the same schedule be told anew.
    if (has_ended)
        databases_.Main().Write([](storage::Connection& connection) {
            connection.Update<Crontab>("pause_told=? where pause_told=? and not (" + deserted + ")", false, true);
        });

    std::map<std::string, std::vector<Crontab>> by_owner;
    for (const Crontab& row : begun) by_owner[accounts_.projects.GetTitle(row.project).user].push_back(row);
    for (const auto& [owner, schedules] : by_owner) {
        // The notice comes before the marks, so a process that stops in between finds these rows
        // again next time.
        TellAdministrators(accounts_, catalogues_, "projects.schedules_pause",
                           {{"owner", owner}, {"workflows", SomeNames(schedules)}});
        for (const Crontab& row : schedules) {
            // Other processes may start at the same time.
            const bool is_first = databases_.Main().Write([&](storage::Connection& connection) {
                // The condition on the old value lets one process alone change the row, and that
                // one logs it.
                return connection.Update<Crontab>("pause_told=? where id=? and pause_told=?", true, row.id, false) > 0;
            });
            if (is_first)
                base::log::Warning("[crontab] workflow {} pauses, since nobody can change its project any more: {}",
                                   row.workflowId, row.name);
        }
    }
}

}  // namespace triggers
