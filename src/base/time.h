#pragma once

#include <chrono>
#include <string>
#include <string_view>

namespace base {

// A point in time as records keep it. Time{} means "never set".
using Time = std::chrono::sys_time<std::chrono::milliseconds>;

Time Now();

// The stored form, local time: "2026-03-02 09:05:07.123". It sorts and compares as text. Never set is "".
std::string TimeText(Time time);
// The same without the milliseconds, for people.
std::string SecondsText(Time time);
// Reads the stored form, also without the milliseconds; anything else is Time{}.
Time TimeFromText(std::string_view text);
// In autumn the clock shows one hour twice, so a stored text may mean two moments. Of these, given one as `time`, this
// is the first from `since` on, or else the last.
Time RepeatedSince(Time time, Time since);

// The form of JSON answers: "2026-03-02T09:05:07.123+01:00". Never set is "0001-01-01T00:00:00Z".
std::string Rfc3339(Time time);
Time TimeFromRfc3339(std::string_view text);

}  // namespace base
