#pragma once

#include <string>
#include <string_view>

#include "engine/node.h"
#include "state/locks.h"

namespace scripts {
class Runner;
}
namespace workspace {
struct Bundle;
class ProjectFiles;
}  // namespace workspace

namespace nodes {

// What nodes share that write one file of the project, named by their setting "filename".
class ProjectFileNode : public engine::BaseApp {
public:
    ProjectFileNode(const engine::NodeSetup& setup, const workspace::Bundle& workspace, const scripts::Runner& scripts,
                    const char* extension = "");

protected:
    // Runs write one file in turn, whatever node they do it with. Throws Error when the run is stopped meanwhile.
    state::LockHandle LockFile() const;
    const std::string& Project() const;
    // The output once the file is there: "path", with which scripts find it, too, and which the editor therefore offers
    // first; and "filepath", from the server's folder, as stored workflows expect it.
    json::Object Written() const;
    static json::Object Deleted() { return {{"path", ""}, {"filepath", ""}}; }

    workspace::ProjectFiles& files_;
    const scripts::Runner& scripts_;
    const std::string name_;
    const std::string operation_;

private:
    std::string Name(const workspace::Bundle& workspace, const char* extension) const;
};

}  // namespace nodes
