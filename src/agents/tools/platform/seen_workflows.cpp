/*
 * Remembers the last version seen of each workflow, read from the text of answers. Find falls back
 * once on the earlier answers, oldest first, so that the newest of them wins.
 */
#include "agents/tools/platform/seen_workflows.h"

#include <re2/re2.h>

#include <utility>

namespace agents {
namespace {

using Seen = std::pair<std::int64_t, std::int64_t>;  // the workflow and its version

std::optional<Seen> SeenIn(std::string_view answer) {
    static const RE2 kAnswer(R"re((?s)\{"response":\{"(?:id|workflowId)":(\d+),.*"currentVersion":(\d+)\}\})re");
    Seen seen;
    if (!answer.starts_with(R"({"response":{")")) return std::nullopt;
    const re2::StringPiece text(answer.data(), answer.size());
    // A number too large for 64 bits fails the match, so such an answer is ignored like other
    // text.
    return RE2::FullMatch(text, kAnswer, &seen.first, &seen.second) ? std::optional(seen) : std::nullopt;
}

}  // namespace

void SeenWorkflows::Note(std::string_view answer) {
    const auto seen = SeenIn(answer);
    if (!seen) return;
    const std::lock_guard lock(mutex_);
    versions_[seen->first] = seen->second;
}

std::optional<std::int64_t> SeenWorkflows::Find(std::int64_t workflow) {
    const std::lock_guard lock(mutex_);
    if (!versions_.contains(workflow) && earlier_) {
        std::map<std::int64_t, std::int64_t> earlier;
        // The exchange empties earlier_ before the call, so it is asked once at most. The lock is
        // held meanwhile: the callback must not come back to this object.
        for (const std::string& answer : std::exchange(earlier_, nullptr)())
            if (const auto seen = SeenIn(answer)) earlier[seen->first] = seen->second;
        versions_.merge(earlier);  // what came later stays
    }
    const auto found = versions_.find(workflow);
    return found == versions_.end() ? std::nullopt : std::optional(found->second);
}

}  // namespace agents
