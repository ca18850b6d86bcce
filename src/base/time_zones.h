#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "base/time.h"

// Clocks elsewhere, by the names that browsers give: "Europe/Berlin". base/time.h has the server's own.
namespace base {

// Whose time base/time.h writes: "UTC", "UTC+1", "UTC-3:30". For people who may live elsewhere than the server.
std::string ServersZone(Time moment);
// "2026-03-02 09:05:07 (UTC+1)"
std::string TextWithZone(Time moment);

// How far that zone is from UTC at this moment. Nothing for one that the system doesn't know.
std::optional<std::chrono::seconds> DistanceFromUtc(std::string_view zone, Time moment);

// "2026-03-02 09:05:07", as clocks show the moment at this distance from UTC.
std::string SecondsTextAt(std::chrono::seconds distance, Time moment);

}  // namespace base
