#pragma once

#include <string>

#include "engine/node.h"
#include "state/locks.h"

namespace workspace {
class ProjectFiles;
}

namespace nodes {

// What nodes share that write one file of the project, named by their setting "filename".
class ProjectFileNode : public engine::BaseApp {
protected:
    ProjectFileNode(const engine::NodeSetup& setup, workspace::ProjectFiles& files, const char* extension = "");

    // Runs write one file in turn, whatever node they do it with. Throws Error when the run is stopped meanwhile.
    state::LockHandle LockFile() const;
    const std::string& Project() const;
    // As people name it, from the server's folder.
    std::string Filepath() const;

    workspace::ProjectFiles& files_;
    const std::string name_;
    const std::string operation_;
};

}  // namespace nodes
