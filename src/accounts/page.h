#pragma once

#include <cstdint>
#include <vector>

namespace accounts {

// A part of a longer list, which has `total` entries.
template <class T>
struct Page {
    std::int64_t total = 0;
    std::vector<T> list;
};

// What callers ask for when they leave it out or ask for nonsense.
inline std::int64_t PageLimit(std::int64_t limit) { return limit > 0 ? limit : 20; }
inline std::int64_t PageOffset(std::int64_t offset) { return offset > 0 ? offset : 0; }

}  // namespace accounts
