#pragma once

#include <string>
#include <string_view>

namespace triggers {

// A date as feeds write it, "Mon, 02 Mar 2026 09:05:07 +0100" or "2026-03-02T09:05:07+01:00", in the latter form. ""
// when it can't be read. Without a time zone, or with one that nobody knows, it is taken as UTC.
std::string FeedDate(std::string_view text);

}  // namespace triggers
