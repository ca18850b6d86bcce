#pragma once

#include <cstdint>
#include <exception>
#include <filesystem>
#include <functional>
#include <stop_token>
#include <string>
#include <vector>

#include "base/workers.h"
#include "workflows/binding.h"
#include "workspace/snippet.h"

namespace state {
class Locks;
}
namespace workflows {
class Workflows;
}

namespace workspace {

class CloudFunctions;
class Snippets;

// Brings people's code to the cloud functions in which it runs, and records in `app_serverless` what is there.
//
// All "python-scf-function" nodes of a workflow share one function, in which each is a module named after its id; test
// runs have another one. A function follows its workflow soon after each save. Since that may fail, or come too late,
// each run of such a node makes sure of it again.
class Deployments final : public workflows::Binding {
public:
    // `folder` is the server's.
    Deployments(storage::Databases& databases, state::Locks& locks, workflows::Workflows& workflows, Snippets& snippets,
                CloudFunctions& functions, std::filesystem::path folder);

    // Makes the namespace of all functions, in the background.
    void Start();

    // Whether a test run of this document needs a function first, which takes some seconds.
    bool Concerns(const workflows::WorkflowData& document) const;

    // Deploys the function of a document if its code isn't there yet, and waits until it can be invoked. The document's
    // project, user, id and mode must be set. Throws Error when that fails.
    void CreateOrUpdatePythonScfByWorkflowId(const workflows::WorkflowData& document, const std::stop_token& stop);
    // The same in the background, for a caller that waits. `then` is called once, with the failure if there was one; at
    // shutdown perhaps never.
    void Deploy(workflows::WorkflowData document, std::function<void(std::exception_ptr)> then);
    // The same for a stored workflow, which nobody waits for. A failure is only logged.
    void DeployLater(std::int64_t workflow_id);
    static std::string FunctionOf(const workflows::WorkflowData& document);
    // For a function that the service has lost: the next call deploys it anew.
    void Forget(const std::string& function);

    // Creates the function of a single script. `script` says whose it is, and has the code that it runs.
    void CreateScriptFunction(const AppServerless& script, const std::string& runtime, std::string_view extension,
                              std::int64_t timeout, const std::stop_token& stop);

    void Follow(const workflows::Change& change) override;
    // Waits for running jobs.
    void Stop();

private:
    std::vector<AppServerless> NodesOf(const workflows::WorkflowData& document);
    std::string GetPythonScfCode(const std::string& project, const workflows::AppData& app);
    std::string CreateWorkflowPythonCodeZipFile(const std::vector<AppServerless>& nodes) const;
    bool IsDeployed(const std::vector<AppServerless>& nodes);
    void Upload(const std::vector<AppServerless>& nodes, const std::stop_token& stop);

    storage::Databases& databases_;
    state::Locks& locks_;
    workflows::Workflows& workflows_;
    Snippets& snippets_;
    CloudFunctions& functions_;
    const std::filesystem::path folder_;
    std::stop_source stopping_;
    base::Workers workers_{"deploy", 4};
};

}  // namespace workspace
