/*
 * Copies one JSON value into a member, converting only between close types.
 */
#include "accounts/credentials/parameters.h"

#include <cmath>

namespace accounts {

void Take(const json::Value& value, std::string& target) {
    if (value.is_string()) target = value.get_string();
}

void Take(const json::Value& value, bool& target) {
    // A string counts too: "yes" gives false.
    if (value.is_bool()) target = value.get_bool();
    else if (value.is_string()) target = value.get_string() == "true";
}

void Take(const json::Value& value, std::int64_t& target) {
    if (value.is_int64()) target = value.get_int64();
    // Truncates, so 3.9 gives 3; the bound keeps the cast within range and turns away NaN.
    if (value.is_double() && std::abs(value.get_double()) < 9.2e18)
        target = static_cast<std::int64_t>(value.get_double());
}

void Take(const json::Value& value, double& target) {
    if (value.is_number()) target = value.to_number<double>();
}

}  // namespace accounts
