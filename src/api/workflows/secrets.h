#pragma once

namespace runs {
struct Snapshot;
}
namespace workflows {
class NodeTypes;
struct WorkflowData;
}  // namespace workflows

// What is hidden from the members of a project who may only read: whatever would let them start or steer a run, and the
// values of environment variables.
namespace api {

// Masks the nodes' secret settings.
void MaskSettings(workflows::WorkflowData& document, const workflows::NodeTypes& types);

// Masks the settings and, if a secret may be among the run's values, all inputs and outputs of its nodes: they can copy
// a secret in any encoding and by many routes (scripts, variables, errors, other workflows). Statuses and times stay,
// and so does what a caller from outside sent.
void MaskRun(runs::Snapshot& run, const workflows::NodeTypes& types);

}  // namespace api
