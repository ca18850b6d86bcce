/*
 * Keeps one next due time per name and hands out the earliest that has come. Taking one moves its
 * entry on to the following time.
 */
#include "triggers/schedules/agenda.h"

#include <algorithm>

namespace triggers {

using namespace std::chrono_literals;

void Agenda::Add(const std::string& name, DueTimes times, Moment since) {
    auto next = times(since);
    entries_[name] = {std::move(times), next};
}

// Entries without a due time sort last, but one of them is returned if there is nothing else.
std::map<std::string, Agenda::Entry>::const_iterator Agenda::First() const {
    return std::ranges::min_element(entries_, {},
                                    [](const auto& entry) { return entry.second.next.value_or(Moment::max()); });
}

std::optional<Moment> Agenda::Next() const {
    const auto first = First();
    return first == entries_.end() ? std::nullopt : first->second.next;
}

std::optional<Agenda::Due> Agenda::Take(Moment now) {
    if (now < latest_ - 1min)
        for (auto& [name, entry] : entries_) entry.next = entry.times(now);
    latest_ = now;
    const auto first = First();
    if (first == entries_.end() || !first->second.next || *first->second.next > now) return std::nullopt;
    Entry& entry = entries_[first->first];
    const Due due{first->first, *entry.next};
    // An hourly entry due at 01:00 and taken at 09:30 goes on from 08:30, so 09:00 comes next.
    entry.next = entry.times(std::max(due.moment, now - 1h));
    return due;
}

}  // namespace triggers
