#pragma once

#include <string>

#include "base/json/json.h"

// Workflows and runs as models read them. The editor's documents repeat every default for each node, and a run repeats
// what the workflow says; a model pays for each word. What a setting has read from an environment variable may be a
// secret, which the model's provider doesn't get.
namespace agents {

// Without what is empty or at its default: it means the same, and can be stored as it stands.
void ShortenWorkflow(json::Object& workflow);

// The server's answer with its workflow or run shortened. Other answers, such as refusals, stay as they are.
std::string WithShortWorkflow(const std::string& answer);
std::string WithShortRun(const std::string& answer);

}  // namespace agents
