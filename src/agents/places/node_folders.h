#pragma once

#include "workflows/binding.h"

namespace agents {

class WorkPlaces;

// Throws Error when the document has an agent work where `user` may not choose. `old`: what it has already been
// allowed.
void CheckNodeFolders(const WorkPlaces& places, const std::string& user, const std::string& project,
                      const workflows::WorkflowData& document, const std::optional<workflows::WorkflowData>& old);

// Keeps agents in workflows to the folders of their project: only an administrator may save another one.
class NodeFolders final : public workflows::Binding {
public:
    explicit NodeFolders(const WorkPlaces& places) : places_(places) {}

    void Check(workflows::Change& change) override;

private:
    const WorkPlaces& places_;
};

}  // namespace agents
