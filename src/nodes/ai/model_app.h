#pragma once

#include <string>

#include "ai/bundle.h"
#include "ai/models/completions.h"
#include "engine/node.h"

namespace nodes {

// A node that puts one question to a language model.
class ModelApp : public engine::BaseApp {
protected:
    ModelApp(const engine::NodeSetup& setup, ai::Bundle& ai) : BaseApp(setup), ai_(ai) {}

    // Its output holds the answer as "content" and what was sent as "history".
    engine::Outcome Ask(const ai::Request& request);

    ai::Bundle& ai_;
};

}  // namespace nodes
