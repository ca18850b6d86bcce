#pragma once

#include <string>

#include "workflows/document/node_types.h"

namespace agents {

// The parameters of every kind of credential, with an example of each and the nodes that use it.
std::string CredentialReference(const workflows::NodeTypes& types);

}  // namespace agents
