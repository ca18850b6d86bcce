#pragma once

#include "workflows/binding.h"

namespace agents {

class WorkPlaces;

// Keeps agents in workflows to the folders of their project: only an administrator may save another one.
class NodeFolders final : public workflows::Binding {
public:
    explicit NodeFolders(const WorkPlaces& places) : places_(places) {}

    void Check(workflows::Change& change) override;

private:
    const WorkPlaces& places_;
};

}  // namespace agents
