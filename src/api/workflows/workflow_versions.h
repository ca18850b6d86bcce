#pragma once

#include <cstdint>

namespace workflows {
class NodeTypes;
class WorkflowSaver;
class Workflows;
}  // namespace workflows

namespace api {

class LostTools;
class Routes;
struct Caller;

// The versions of a workflow, and the way back to one of them.
class WorkflowVersionsApi {
public:
    WorkflowVersionsApi(const workflows::NodeTypes& types, workflows::Workflows& workflows,
                        workflows::WorkflowSaver& saver, LostTools& lost_tools)
        : types_(types), workflows_(workflows), saver_(saver), lost_tools_(lost_tools) {}

    void Register(Routes& routes);

private:
    void CheckVersionWorkflow(const Caller& caller, std::int64_t workflow_id);

    const workflows::NodeTypes& types_;
    workflows::Workflows& workflows_;
    workflows::WorkflowSaver& saver_;
    LostTools& lost_tools_;
};

}  // namespace api
