/*
 * Looks up in run_repetition which run repeats which, in both directions. LinksOf answers for many
 * runs with two queries in one read, and FindStarted finds the run that a given start key has
 * already led to.
 */
#include "runs/history/repetitions.h"

#include "runs/records/where_clause.h"

namespace runs {

std::map<std::string, Repetitions::Links> Repetitions::LinksOf(const std::string& project,
                                                               const std::vector<std::string>& uids) {
    std::map<std::string, Links> links;
    if (uids.empty()) return links;
    const std::vector<storage::Bound> bound(uids.begin(), uids.end());
    const std::string in = In(uids.size());
    databases_.OfProject(project).Read([&](storage::Connection& connection) {
        // Runs without a row get no entry in the map, as only a found row creates one.
        const auto earlier = connection.Run("select uid, repeats from run_repetition where uid " + in, bound);
        while (earlier->Next()) links[earlier->Text(0)].repeats = earlier->Text(1);
        // A run may be repeated several times. In the order of the ids the last row overwrites the
        // others, so the latest repetition stays.
        const auto later =
            connection.Run("select repeats, uid from run_repetition where repeats " + in + " order by id", bound);
        while (later->Next()) links[later->Text(0)].repeatedBy = later->Text(1);
    });
    return links;
}

std::optional<std::string> Repetitions::FindStarted(const std::string& project, const std::string& repeated,
                                                    const std::string& start_key) {
    return databases_.OfProject(project).Read([&](storage::Connection& connection) {
        return connection.Value<std::string>("select uid from run_repetition where repeats=? and start_key=?", repeated,
                                             start_key);
    });
}

}  // namespace runs
