#pragma once

#include "agents/loop/tools.h"

namespace ai {
class DocumentReader;
class KnowledgeBases;
class WebSearch;
}  // namespace ai
namespace scripts {
class Runner;
}
namespace state {
class Locks;
}
namespace workspace {
class ProjectFiles;
}

namespace agents {

struct BuiltinServices {
    scripts::Runner& runner;
    workspace::ProjectFiles& files;
    state::Locks& locks;
    ai::WebSearch& search;
    ai::DocumentReader& documents;
    ai::KnowledgeBases& knowledge;
};

// The tools that work on files, run commands, search, and end a run. Each has a file of its own here.
void AddBuiltinTools(Tools& tools, const BuiltinServices& services);

}  // namespace agents
