/*
 * Fills the list's view of a run from its full row, pairing members by name at compile time, and
 * settles which of two equal clock hours its times mean.
 */
#include "runs/records/execution.h"

#include "base/uid.h"

namespace runs {
namespace {

template <class T>
void Copy(const T& from, T& to) {
    to = from;
}
void Copy(const std::string& from, base::Time& to) { to = base::TimeFromText(from); }

}  // namespace

void ListedExecution::Take(const Execution& row) {
    json::ForEachMember<ListedExecution>([&](auto member) {
        json::ForEachMember<Execution>([&](auto column) {
            if constexpr (std::string_view(member.name) == column.name)
                Copy(row.*column.pointer, this->*member.pointer);
        });
    });
    TellHoursApart();
}

void ListedExecution::TellHoursApart() {
    // The clock may have been corrected a little since the uid was made.
    constexpr std::chrono::minutes kTolerance{30};
    // The start comes first, because the end is then judged by it. A uid made at 02:40 puts the
    // limit for the start at 02:10.
    startAt = base::RepeatedSince(startAt, base::SnowflakeUidToTime(uid) - kTolerance);
    endAt = base::RepeatedSince(endAt, startAt);
}

}  // namespace runs
