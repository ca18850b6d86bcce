/*
 * Reads and rebuilds a space-separated text of networks, one entry at a time.
 */
#include "accounts/known_networks.h"

#include <algorithm>

namespace accounts {
namespace {

constexpr int kMaxNetworks = 10;  // they must fit into the column

std::string_view TakeFirst(std::string_view& known) {
    const std::string_view first = known.substr(0, known.find(' '));
    // The last entry has no space after it, hence the min: "a b" leaves "b", then nothing.
    known.remove_prefix(std::min(first.size() + 1, known.size()));
    return first;
}

}  // namespace

bool HasNetwork(std::string_view known, std::string_view network) {
    while (!known.empty())
        if (TakeFirst(known) == network) return true;
    return false;
}

std::string WithNetwork(std::string_view known, std::string_view network) {
    std::string networks(network);
    // Counts the new one first; "b" put before "a b" gives "b a".
    for (int count = 1; count < kMaxNetworks && !known.empty();) {
        const std::string_view other = TakeFirst(known);
        if (other == network) continue;
        networks.append(" ").append(other);
        ++count;
    }
    return networks;
}

}  // namespace accounts
