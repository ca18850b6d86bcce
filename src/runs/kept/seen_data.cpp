/*
 * Remembers by MD5 digest which data a workflow has seen, and by which step of which run. Add and
 * AddAll store the digest with a text that names the step; whether data is new follows from
 * comparing that text with the one already stored. A repetition of a run may replace the text and
 * so take the data over. ForgetRest later walks through the workflow ids and removes the digests
 * of those that have neither a workflow nor a version left.
 */
#include "runs/kept/seen_data.h"

#include <fmt/format.h>

#include <algorithm>
#include <set>

#include "base/crypto/crypto.h"
#include "runs/records/de_duplicate_data.h"
#include "runs/records/where_clause.h"

namespace runs {
namespace {

// Limits the inserts in one transaction of AddAll as well as the digests that Forget reads and
// deletes at a time.
constexpr std::int64_t kInOneWrite = 500;

// The texts are split at the first '#' and, before that, the first '/', so neither may occur in
// the uid of a run.
constexpr char kRepetition = '/';

// Run 7, node n, index 0 and loop index 0 give "7#n#0#0"; as a repetition of run 3 they give
// "3/7#n#0#0".
std::string TextOf(const InstanceKey& key, std::string_view first_run) {
    std::string run(first_run);
    if (!first_run.empty()) run += kRepetition;
    return fmt::format("{}{}#{}#{}#{}", run, key.executionUid, key.nodeId, key.index, key.loopIndex);
}

// The run of such a text, as it stands there.
std::string_view RunIn(std::string_view seen_by) { return seen_by.substr(0, seen_by.find('#')); }
// Gives "7" for both "3/7#n#0#0" and "7#n#0#0": without a '/', find returns npos, and npos + 1
// wraps round to 0.
std::string_view UidIn(std::string_view seen_by) { return RunIn(seen_by).substr(RunIn(seen_by).find(kRepetition) + 1); }

// Whether two steps belong to different runs with the same data: of several repetitions, or of a run and its
// repetition.
bool AreRepetitions(std::string_view earlier, std::string_view later) {
    const auto first = [](std::string_view seen_by) {
        return RunIn(seen_by).substr(0, RunIn(seen_by).find(kRepetition));
    };
    // Steps of the same run don't take data over from each other: what one node has seen is not
    // new for the next.
    if (earlier.empty() || RunIn(earlier) == RunIn(later)) return false;
    // The first half fits "3/7" and "3/9", or "3" and "3/7". The second fits "3/7" followed by
    // "7/9", a repetition that names another repetition as its first run.
    return first(earlier) == first(later) || UidIn(earlier) == first(later);
}

std::optional<DeDuplicateData> FindFirst(storage::Connection& connection, std::int64_t workflow_id,
                                         const std::string& md5) {
    return connection.Find<DeDuplicateData>("where workflow_id=? and md5=?", workflow_id, md5);
}

void Insert(storage::Connection& connection, std::int64_t workflow_id, const std::string& md5,
            const std::string& seen_by) {
    DeDuplicateData datum{.workflowId = workflow_id, .md5 = md5, .seenBy = seen_by};
    connection.Insert(datum);
}

}  // namespace

bool SeenData::Add(std::int64_t workflow_id, std::string_view data, const InstanceKey& seen_by,
                   std::string_view first_run) {
    return AddDigest(workflow_id, base::MD5(data), TextOf(seen_by, first_run));
}

// Names the run that holds the data now, which after a takeover is the repetition.
std::string SeenData::RunThatSaw(std::int64_t workflow_id, std::string_view data) {
    const auto first = databases_.Main().Read(
        [&](storage::Connection& connection) { return FindFirst(connection, workflow_id, base::MD5(data)); });
    return first ? std::string(UidIn(first->seenBy)) : "";
}

// Looks first and writes only when needed. An unseen digest is inserted, one held by a repetition
// is taken over, and for the rest the answer is true only if this very step had stored it before.
bool SeenData::AddDigest(std::int64_t workflow_id, const std::string& md5, const std::string& seen_by) {
    const auto find_first = [&] {
        return databases_.Main().Read(
            [&](storage::Connection& connection) { return FindFirst(connection, workflow_id, md5); });
    };
    auto first = find_first();
    if (!first) {
        try {
            databases_.Main().Write(
                [&](storage::Connection& connection) { Insert(connection, workflow_id, md5, seen_by); });
            return true;
        } catch (const storage::DuplicateKey&) {
            // Another caller has inserted the digest since the first look, so its row decides now.
            first = find_first();
        }
    }
    if (!first || !AreRepetitions(first->seenBy, seen_by)) return first && first->seenBy == seen_by;
    // The condition on the old seen_by settles races: when two repetitions read the same row, the
    // first update changes it, the second finds no such row and returns false.
    return databases_.Main().Write([&](storage::Connection& connection) {
        return connection.Update<DeDuplicateData>("seen_by=? where id=? and seen_by=?", seen_by, first->id,
                                                  first->seenBy) > 0;
    });
}

std::vector<bool> SeenData::AddAll(std::int64_t workflow_id, std::span<const std::string> data, const InstanceKey& key,
                                   std::string_view first_run) {
    const std::string seen_by = TextOf(key, first_run);
    std::vector<std::string> digests;
    for (const std::string& datum : data) digests.push_back(base::MD5(datum));
    std::vector<bool> is_new(data.size());
    // Positions in `data` that need a write: digests not stored yet and those held by a
    // repetition.
    std::vector<std::size_t> unknown;
    std::set<std::string> gone;
    databases_.Main().Read([&](storage::Connection& connection) {
        const auto before_crash = connection.List<std::string>(
            "select md5 from de_duplicate_data where workflow_id=? and seen_by=?", workflow_id, seen_by);
        gone = {before_crash.begin(), before_crash.end()};
        for (std::size_t at = 0; at < digests.size(); ++at) {
            const auto first = FindFirst(connection, workflow_id, digests[at]);
            is_new[at] = first && first->seenBy == seen_by;
            if (!first || AreRepetitions(first->seenBy, seen_by)) unknown.push_back(at);
        }
    });
    // What remains was stored by this step earlier but isn't in `data` now. The delete also asks
    // for seen_by, so a row that a repetition has taken over meanwhile stays.
    for (const std::string& md5 : digests) gone.erase(md5);
    if (!gone.empty())
        databases_.Main().Write([&](storage::Connection& connection) {
            for (const std::string& md5 : gone)
                connection.Delete<DeDuplicateData>("where workflow_id=? and md5=? and seen_by=?", workflow_id, md5,
                                                   seen_by);
        });

    // 1200 positions are written as 500, 500 and 200. `next` moves on only once a batch has its
    // results, so the catch block starts at the beginning of the same batch.
    for (auto next = unknown.begin(); next != unknown.end();) {
        const auto end = next + std::min<std::ptrdiff_t>(kInOneWrite, unknown.end() - next);
        try {
            databases_.Main().Write([&](storage::Connection& connection) {
                for (auto at = next; at != end; ++at) Insert(connection, workflow_id, digests[*at], seen_by);
            });
            for (; next != end; ++next) is_new[*next] = true;
        } catch (const storage::DuplicateKey&) {  // another run has some of them, or `data` repeats one
            // Digests held by a repetition always lead here, since their rows exist; AddDigest
            // then takes them over one by one. A datum that occurs twice in `data` is new at both
            // places, as the second finds its own seen_by.
            for (; next != end; ++next) is_new[*next] = AddDigest(workflow_id, digests[*next], seen_by);
        }
    }
    return is_new;
}

void SeenData::ForgetRest(const std::stop_token& stop) {
    const auto find_next = [&](std::int64_t passed) {
        return databases_.Main().Read([&](storage::Connection& connection) {
            return connection.Value<std::int64_t>(
                "select workflow_id from de_duplicate_data where workflow_id>? order by workflow_id limit 1", passed);
        });
    };
    // Starting at -1 includes workflow 0. Each step asks for the next higher id, so workflows that
    // are kept are passed only once.
    for (auto next = find_next(-1); next && !stop.stop_requested(); next = find_next(*next))
        if (!IsKnown(*next)) Forget(*next, stop);
}

// The versions of a deleted workflow stay as long as its runs.
bool SeenData::IsKnown(std::int64_t workflow_id) {
    // Only the presence of a row matters, in either table.
    return databases_.Main().Read([&](storage::Connection& connection) {
        return connection.Value<std::int64_t>("select 1 from workflow where id=?", workflow_id) ||
               connection.Value<std::int64_t>("select 1 from workflow_history where workflow_id=? limit 1",
                                              workflow_id);
    });
}

void SeenData::Forget(std::int64_t workflow_id, const std::stop_token& stop) {
    // MySQL would read deleted rows again and again from the start.
    for (std::string passed; !stop.stop_requested();) {
        const auto digests = databases_.Main().Read([&](storage::Connection& connection) {
            // Tests count for workflow 0, and may still be going on.
            return connection.List<std::string>(
                "select md5 from de_duplicate_data where workflow_id=? and md5>? and (workflow_id>0 or create_at<?) "
                "order by md5 limit ?",
                workflow_id, passed, base::Now() - std::chrono::days(1), kInOneWrite);
        });
        if (digests.empty()) return;
        // The next page starts after this digest, so the loop moves on through the index order and
        // ends at the first empty page. After a stop, the pages deleted so far stay deleted.
        passed = digests.back();
        databases_.Main().Write([&](storage::Connection& connection) {
            // The values follow the order of the placeholders: the workflow first, then the
            // digests, of which there is at least one here.
            std::vector<storage::Bound> values{workflow_id};
            values.insert(values.end(), digests.begin(), digests.end());
            connection.Change("delete from de_duplicate_data where workflow_id=? and md5 " + In(digests.size()),
                              values);
        });
    }
}

}  // namespace runs
