#include "nodes/data/project_file.h"

#include <fmt/format.h>

#include "workspace/files/project_files.h"

namespace nodes {

ProjectFileNode::ProjectFileNode(const engine::NodeSetup& setup, workspace::ProjectFiles& files, const char* extension)
    : BaseApp(setup),
      files_(files),
      name_(Settings().Text("filename") + extension),
      operation_(Settings().Text("operation")) {
    if (Settings().Text("filename").empty()) Refuse("filename is required", base::Because("empty").At("filename"));
    if (!workspace::ProjectFiles::IsAllowed(name_))
        Refuse("invalid filepath", base::Because("file_name").At("filename").With("value", name_));
}

const std::string& ProjectFileNode::Project() const { return Execution().Record().project; }

state::LockHandle ProjectFileNode::LockFile() const {
    state::LockHandle held = files_.Lock(Project(), name_, StopToken());
    if (!held) base::ThrowInternal("stopped while another run was writing the file");
    return held;
}

std::string ProjectFileNode::Filepath() const { return fmt::format("space/{}/{}", Project(), name_); }

}  // namespace nodes
