#include "versions/version.h"

#include <algorithm>
#include <charconv>
#include <cstdint>

namespace versions {
namespace {

// Takes the next part from the front. Whatever doesn't begin with a number counts as 0.
std::int64_t NextPart(std::string_view& version) {
    const std::size_t end = std::min(version.find('.'), version.size());
    std::int64_t number = 0;
    std::from_chars(version.data(), version.data() + end, number);
    version.remove_prefix(std::min(end + 1, version.size()));
    return number;
}

}  // namespace

int CompareVersions(std::string_view left, std::string_view right) {
    for (std::string_view* version : {&left, &right})
        if (version->starts_with('v')) version->remove_prefix(1);
    while (!left.empty() || !right.empty()) {
        const std::int64_t difference = NextPart(left) - NextPart(right);
        if (difference != 0) return difference > 0 ? 1 : -1;
    }
    return 0;
}

}  // namespace versions
