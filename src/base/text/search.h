#pragma once

#include <cstddef>
#include <string_view>
#include <vector>

namespace base {

// Like `text.find(wanted, from)`, whose time can grow with the product of both lengths. For texts from outside.
std::size_t Find(std::string_view text, std::string_view wanted, std::size_t from = 0);

inline bool Contains(std::string_view text, std::string_view wanted) { return Find(text, wanted) != text.npos; }

// Where a text, which isn't empty, stands in another one. These places may overlap.
std::vector<std::size_t> FindAll(std::string_view text, std::string_view wanted);

}  // namespace base
