#pragma once

#include <cstdint>

namespace workflows {
class WorkflowSaver;
class Workflows;
}  // namespace workflows

namespace api {

class Routes;
struct Caller;

// The versions of a workflow, and the way back to one of them.
class WorkflowVersionsApi {
public:
    WorkflowVersionsApi(workflows::Workflows& workflows, workflows::WorkflowSaver& saver)
        : workflows_(workflows), saver_(saver) {}

    void Register(Routes& routes);

private:
    void CheckVersionWorkflow(const Caller& caller, std::int64_t workflow_id);

    workflows::Workflows& workflows_;
    workflows::WorkflowSaver& saver_;
};

}  // namespace api
