#pragma once

#include <cstdint>

namespace workflows {
class Saving;
class Workflows;
}  // namespace workflows

namespace api {

class Routes;
struct Caller;

// The versions of a workflow, and the way back to one of them.
class WorkflowVersionsApi {
public:
    WorkflowVersionsApi(workflows::Workflows& workflows, workflows::Saving& saving)
        : workflows_(workflows), saving_(saving) {}

    void Register(Routes& routes);

private:
    void CheckVersionWorkflow(const Caller& caller, std::int64_t workflow_id);

    workflows::Workflows& workflows_;
    workflows::Saving& saving_;
};

}  // namespace api
