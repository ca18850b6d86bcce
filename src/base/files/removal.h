#pragma once

#include <optional>
#include <string>
#include <vector>

#include "base/files/file.h"

namespace base {

// What a folder holds, in the order of the disk and without "." and "..". Nothing when it can't be read (see errno).
std::optional<std::vector<std::string>> NamesIn(const File& folder);

// Removes an entry of the folder with all that is below it, at any depth, without following links, also while somebody
// changes the tree. True also when it isn't there; a failure leaves its reason in errno.
bool RemoveTree(const File& folder, const std::string& name);

}  // namespace base
