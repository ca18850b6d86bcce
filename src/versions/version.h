#pragma once

#include <string>
#include <string_view>

namespace versions {

// Of this program, for example "v2.4.2".
std::string CurrentVersion();

// From which sources it was built, for example "9f2093ad7e12"; with "-dirty" when they had further changes, and
// "unknown" outside a checkout.
std::string Commit();

// Above 0 when the left one is newer, below 0 when it is older. Parts count as numbers, and a missing one as 0.
int CompareVersions(std::string_view left, std::string_view right);

}  // namespace versions
