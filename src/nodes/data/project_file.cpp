#include "nodes/data/project_file.h"

#include <fmt/format.h>

#include "scripts/runner.h"
#include "workspace/files/project_files.h"

namespace nodes {

ProjectFileNode::ProjectFileNode(const engine::NodeSetup& setup, workspace::ProjectFiles& files,
                                 const scripts::Runner& scripts, const char* extension)
    : BaseApp(setup),
      files_(files),
      scripts_(scripts),
      name_(Name(Settings().Text("filename") + extension)),
      operation_(Settings().Text("operation")) {}

// People write slashes around it, and another node gives the whole path.
std::string ProjectFileNode::Name(const std::string& written) const {
    if (Settings().Text("filename").empty()) Refuse("filename is required", base::Because("empty").At("filename"));
    if (!workspace::ProjectFiles::IsAllowed(written))
        Refuse("invalid filepath", base::Because("file_name").At("filename").With("value", written));
    const auto inner = scripts_.PathWithin(Project(), written);
    std::string name(workspace::WithoutSlashes(inner ? inner->native() : written));
    if (workspace::IsServersOwn(files_.FolderOf(Project()), name))
        Refuse("this file belongs to the server", base::Because("servers_own").At("filename").With("value", name));
    if (workspace::MayBeCode(name) && !HasOwnPlace(name))
        Refuse("data may not name a program here", base::Because("named_code").At("filename").With("value", name));
    return name;
}

bool ProjectFileNode::HasOwnPlace(std::string_view name) const {
    const auto written = workflows::ParseTemplate(engine::Settings(App().parameters).Text("filename"));
    if (!written.HasExpressions()) return true;
    const std::string begin = written.pieces[0].isExpression ? "" : written.pieces[0].text;
    const auto inner = scripts_.PathWithin(Project(), begin);
    std::string own = inner ? inner->native() : begin;
    own.erase(0, own.find_first_not_of('/'));
    // No module has a hyphen in its name, and hardly one that scripts load unasked begins with a word and an
    // underscore.
    return name.starts_with(own) && own.find_first_of("/-_", 1) != own.npos;
}

const std::string& ProjectFileNode::Project() const { return Execution().Record().project; }

state::LockHandle ProjectFileNode::LockFile() const {
    state::LockHandle held = files_.Lock(Project(), name_, StopToken());
    if (!held) base::ThrowInternal("stopped while another run was writing the file");
    return held;
}

json::Object ProjectFileNode::Written() const {
    return {{"path", scripts_.PathOf(Project(), name_).native()},
            {"filepath", fmt::format("space/{}/{}", Project(), name_)}};
}

}  // namespace nodes
