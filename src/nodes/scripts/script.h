#pragma once

#include <memory>

#include "engine/node.h"

namespace scripts {
class Runner;
}
namespace workspace {
class Snippets;
}

namespace nodes {

// A script with the settings in `setup`, for a node that runs several.
std::unique_ptr<engine::BaseApp> NewScript(const engine::NodeSetup& setup, scripts::Runner& runner,
                                           workspace::Snippets& snippets);

}  // namespace nodes
