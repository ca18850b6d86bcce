#pragma once

#include <string>

#include "workflows/document/node_types.h"

namespace agents {

// What an agent must know of a kind of node to put one into a workflow: what it does and gives, its settings, and an
// example. Throws std::logic_error when the description says nothing of the output, and for a setting of a kind that
// isn't explained here yet.
std::string NodeReference(const workflows::NodeType& type);

// All kinds on one page, by group.
std::string NodeIndex(const workflows::NodeTypes& types);

// A complete node of that kind, its required settings filled with examples.
json::Object ExampleNode(const workflows::NodeType& type);

}  // namespace agents
