/*
 * Remembers the last version seen of each thing by matching the text of answers, and gives it back
 * for a request that replaces the thing. Find looks in its own notes first, then once in the
 * earlier answers, then asks the leader.
 */
#include "agents/tools/platform/seen_versions.h"

#include <re2/re2.h>

#include "base/json/json.h"

namespace agents {

void SeenVersions::Take(std::string_view answer, Versions& versions) {
    // A quoted version marks a digest: {"response":{"uid":"12","currentVersion":"a1f"}} is kept as
    // "a1f" under "12" with hasDigest, apart from a workflow 12.
    static const RE2 kAnswer(R"re((?s)\{"response":\{"(?:id|workflowId|uid|dir)":("(?:[^"\\]|\\.)+"|\d+),)re"
                             R"re(.*"currentVersion":(")?([0-9a-f]+)"?\}\}\s*)re");
    if (!answer.starts_with(R"({"response":{")")) return;
    Thing thing;
    std::string id;
    std::string quote;
    std::string version;
    if (!RE2::FullMatch(re2::StringPiece(answer.data(), answer.size()), kAnswer, &id, &quote, &version)) return;
    thing.id = id.starts_with('"') ? json::To<std::string>(json::Parse(id)) : id;
    thing.hasDigest = !quote.empty();
    versions[thing] = version;
}

void SeenVersions::Note(std::string_view answer) {
    const std::lock_guard lock(mutex_);
    Take(answer, versions_);
}

std::optional<std::string> SeenVersions::Find(const Thing& thing) {
    const std::lock_guard lock(mutex_);
    if (!versions_.contains(thing) && earlier_) {
        Versions earlier;
        // Runs under the lock, so the callback must not call Note or Find on this object.
        for (const std::string& answer : std::exchange(earlier_, nullptr)()) Take(answer, earlier);
        versions_.merge(earlier);  // what came later stays
    }
    if (const auto found = versions_.find(thing); found != versions_.end()) return found->second;
    return leader_ ? leader_->Find(thing) : std::nullopt;
}

std::int64_t SeenVersions::OfWorkflow(std::int64_t id) {
    return std::stoll(Find({.id = std::to_string(id)}).value_or("0"));
}

std::string SeenVersions::DigestOf(const std::string& id) {
    return Find({.hasDigest = true, .id = id}).value_or("never seen");
}

}  // namespace agents
