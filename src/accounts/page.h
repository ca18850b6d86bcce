#pragma once

#include <algorithm>
#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

namespace accounts {

// One page of a list that has `total` entries.
template <class T>
struct Page {
    std::int64_t total = 0;
    std::vector<T> list;
};

// Missing or invalid paging values fall back to the defaults.
inline std::int64_t PageLimit(std::int64_t limit) { return limit > 0 ? limit : 20; }
inline std::int64_t PageOffset(std::int64_t offset) { return offset > 0 ? offset : 0; }

// Cuts one page out of a list that is fully in memory.
template <class T>
Page<T> PageOf(const std::vector<T>& all, std::int64_t limit, std::int64_t offset) {
    const std::int64_t total = std::ssize(all);
    const std::int64_t first = std::min(PageOffset(offset), total);
    const std::int64_t size = std::min(PageLimit(limit), total - first);
    return {.total = total, .list = {all.begin() + first, all.begin() + first + size}};
}

// The times to which a list is narrowed. They are compared as text with the stored form, "2026-03-02 09:05:07.123", so
// "2026-03-02" means that day's midnight. An empty one leaves its side open.
struct Period {
    std::string from;
    std::string to;

    bool IsEndless() const { return from.empty() && to.empty(); }
    bool Has(std::string_view time) const { return Meets(time, time); }
    // Whether the period overlaps the time from `first` to `last`.
    bool Meets(std::string_view first, std::string_view last) const {
        return last >= from && (to.empty() || first <= to);
    }
    bool operator==(const Period&) const = default;
};

}  // namespace accounts
