/*
 * Settles the file's name when a node is built, and gives nodes the lock and the output for that
 * file. A node takes LockFile before it changes the file and returns Written or Deleted
 * afterwards.
 */
#include "nodes/data/project_file.h"

#include <fmt/format.h>

#include "scripts/runner.h"
#include "workspace/bundle.h"
#include "workspace/files/named_files.h"
#include "workspace/files/project_files.h"

namespace nodes {

ProjectFileNode::ProjectFileNode(const engine::NodeSetup& setup, const workspace::Bundle& workspace,
                                 const scripts::Runner& scripts, const char* extension)
    : BaseApp(setup),
      files_(workspace.files),
      scripts_(scripts),
      name_(Name(workspace, extension)),
      operation_(Settings().Text("operation")) {}

// Runs while the members are being initialised, before operation_ is set, so it must not read
// that.
std::string ProjectFileNode::Name(const workspace::Bundle& workspace, const char* extension) const try {
    engine::FilledText name = FileName("filename");
    // Tested before the extension is added, since ".csv" alone would no longer be empty.
    if (name.text.empty()) base::ThrowInvalid("filename is required", base::Because("empty").At("filename"));
    name.text += extension;
    return workspace.namedFiles.PathToWrite(Execution(), name);
} catch (const base::Failure& failure) {
    Refuse(failure.what(), failure.Why());
}

const std::string& ProjectFileNode::Project() const { return Execution().Record().project; }

state::LockHandle ProjectFileNode::LockFile() const {
    // An empty handle means that the wait was stopped; going on would write without the lock.
    state::LockHandle held = files_.Lock(Project(), name_, StopToken());
    if (!held) base::ThrowInternal("stopped while another run was writing the file");
    return held;
}

// For the project "p1" and the name "out.csv", "filepath" is "space/p1/out.csv".
json::Object ProjectFileNode::Written() const {
    return {{"path", scripts_.PathOf(Project(), name_).native()},
            {"filepath", fmt::format("space/{}/{}", Project(), name_)}};
}

}  // namespace nodes
