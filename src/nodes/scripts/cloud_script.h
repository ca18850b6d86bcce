#pragma once

#include <memory>

#include "engine/node.h"

namespace workspace {
struct Bundle;
}

namespace nodes {

// A script with the settings in `setup` if their language is one that runs in a cloud function, else null.
std::unique_ptr<engine::BaseApp> NewCloudScript(const engine::NodeSetup& setup, workspace::Bundle& workspace);

}  // namespace nodes
