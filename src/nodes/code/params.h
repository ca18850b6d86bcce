#pragma once

#include <string>
#include <vector>

#include "engine/node.h"

namespace nodes {

// The setting "params" of a node that runs code, each as a text. The whole list may come from one expression.
std::vector<std::string> ParamsOf(const engine::Settings& settings);

}  // namespace nodes
