/*
 * Sorts the members of objects by key at every depth, in place; lists keep their order, but their
 * elements are sorted within.
 */
#include "base/json/sort_keys.h"

#include <algorithm>

namespace json {
namespace {

void SortKeysOf(Object& object) {
    std::vector<std::pair<std::string, Value>> members;
    members.reserve(object.size());
    for (auto& member : object) {
        // Before the move, while the value is still in the object.
        SortKeys(member.value());
        members.emplace_back(member.key(), std::move(member.value()));
    }
    std::sort(members.begin(), members.end(),
              [](const auto& one, const auto& other) { return one.first < other.first; });
    // Needed because emplace leaves an existing key's value alone, here a moved-from one.
    object.clear();
    for (auto& [key, member] : members) object.emplace(key, std::move(member));
}

}  // namespace

void SortKeys(Value& value) {
    if (value.is_object()) SortKeysOf(value.get_object());
    else if (value.is_array())
        for (Value& element : value.get_array()) SortKeys(element);
}

}  // namespace json
