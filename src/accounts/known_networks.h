#pragma once

#include <string>
#include <string_view>

// From where an account has signed in lately. Networks are those of base::NetworkOf; the account keeps them as one
// text, the latest first.
namespace accounts {

bool HasNetwork(std::string_view known, std::string_view network);
// `known` with this network in front, and without the oldest when there are too many.
std::string WithNetwork(std::string_view known, std::string_view network);

}  // namespace accounts
