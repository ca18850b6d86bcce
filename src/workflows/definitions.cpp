/*
 * Turns a workflow's document, or a reference to it by digest, into a parsed definition, and keeps
 * the recently used ones within `max_bytes_`. Get loads and parses without the lock, between Find
 * and Keep. `by_apps_` points into the list `entries_`, whose front is the latest used.
 */
#include "workflows/definitions.h"

#include "base/error.h"

namespace workflows {

DefinitionPtr Definitions::Get(std::string_view apps) {
    if (auto known = Find(apps)) return known;
    std::string stored;
    std::string_view text = apps;
    if (apps.starts_with(kByDigest)) {
        auto found = workflows_.GetWorkflowAppsFromMd5(apps.substr(kByDigest.size()));
        if (!found) throw base::Error(base::codes::kNotExist, "this version of the workflow no longer exists");
        // `text` only views `stored`, which therefore lives until the parse is done.
        text = stored = std::move(*found);
    }
    auto document = json::To<WorkflowData>(json::Parse(text));
    return Keep(apps, std::make_shared<const Definition>(std::move(document), types_));
}

DefinitionPtr Definitions::Find(std::string_view apps) {
    const std::lock_guard lock(mutex_);
    const auto found = by_apps_.find(apps);
    if (found == by_apps_.end()) return nullptr;
    // splice moves the entry without invalidating the iterator in `by_apps_`.
    entries_.splice(entries_.begin(), entries_, found->second);
    return found->second->definition;
}

DefinitionPtr Definitions::Keep(std::string_view apps, DefinitionPtr definition) {
    const std::size_t bytes = definition->Bytes() + apps.size();
    // Too big to fit even alone: the caller gets it, but it isn't kept.
    if (bytes > max_bytes_) return definition;
    std::list<Entry> made{{std::string(apps), definition, bytes}};
    std::list<Entry> gone;  // destroyed outside the lock
    const std::lock_guard lock(mutex_);
    const auto [place, is_new] = by_apps_.emplace(made.front().apps, made.begin());
    if (!is_new) return place->second->definition;  // another thread was faster
    entries_.splice(entries_.begin(), made);
    bytes_ += bytes;
    // With a limit of 100, 90 kept and 30 added, dropping a last entry of 40 leaves 80. The new
    // one is at the front and fits alone, so it stays.
    while (bytes_ > max_bytes_) {
        bytes_ -= entries_.back().bytes;
        by_apps_.erase(entries_.back().apps);
        gone.splice(gone.begin(), entries_, std::prev(entries_.end()));
    }
    return definition;
}

}  // namespace workflows
