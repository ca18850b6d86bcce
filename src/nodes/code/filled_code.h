#pragma once

#include <string>
#include <vector>

#include "scripts/runner.h"
#include "workflows/document/expression.h"

namespace nodes {

// A script with the values of its expressions, one for each in their order. They may come from anybody, so they stay
// values whatever they hold: each is written as the quotes around its place need it, and outside quotes only numbers
// and booleans may stand. JSON within quotes stays valid. Throws Error for one that can't be kept from becoming code.
std::string FilledCode(scripts::Language language, const workflows::Template& code, std::vector<std::string> values);

// The same for the Lua expression of a condition, where any value may stand outside quotes: a number, true and false as
// themselves, an empty one as nil, and every other as a string.
std::string FilledCondition(const workflows::Template& expression, std::vector<std::string> values);

}  // namespace nodes
