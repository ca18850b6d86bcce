#pragma once

#include <string>
#include <vector>

#include "workflows/document/expression.h"

namespace nodes {

// A shell script in which the expressions' values stay values, whatever they hold: it begins with an assignment for
// each, and refers to that variable where the expression stood. JSON within quotes or a here-document stays valid.
// `values` has one for each expression, in their order.
// Throws Error where no variable can stand.
std::string ShellCode(const workflows::Template& code, std::vector<std::string> values);

}  // namespace nodes
