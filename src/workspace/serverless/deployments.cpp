/*
 * Keeps cloud functions in step with the Python nodes of workflows. The nodes of one document are
 * packed together into one function, and a record per node with the MD5 of its code tells later
 * calls whether an upload is needed. Uploads for a function are serialized by a lock on its name,
 * and records are removed before the code changes and written back after it. Work started by
 * Start, Deploy and DeployLater runs on background workers, which share one stop source that Stop
 * triggers.
 */
#include "workspace/serverless/deployments.h"

#include <fmt/format.h>

#include <algorithm>

#include "base/crypto/crypto.h"
#include "base/files/paths.h"
#include "base/log/log.h"
#include "base/reason.h"
#include "engine/node.h"
#include "state/locks.h"
#include "workflows/workflows.h"
#include "workspace/serverless/cloud_functions.h"
#include "workspace/serverless/code_archive.h"
#include "workspace/snippets.h"

namespace workspace {
namespace {

using workflows::AppData;
using workflows::WorkflowData;

constexpr std::string_view kKind = "python-scf-function";
constexpr std::int64_t kTimeout = 10;
// Relative to folder_, and looked for only when a node's code needs it.
constexpr const char* kPackages = "pkg_lib/py39_pkg/pymysql_and_requests.tgz";

// Runs the node that the event names as "module". Nodes lie in a folder of their own, since one may have the name of a
// package.
constexpr std::string_view kEntry = R"(# -*- coding: utf-8 -*-
import importlib.util
import json
import os
import sys

folder = os.path.join(os.path.dirname(os.path.abspath(__file__)), "nodes")
loaded = {}


def load(name):
    if name not in loaded:
        spec = importlib.util.spec_from_file_location("node", os.path.join(folder, name + ".py"))
        module = importlib.util.module_from_spec(spec)
        spec.loader.exec_module(module)
        loaded[name] = module
    return loaded[name]


def main_handler(event, context):
    answer = {"error": "", "code": 0, "result": {}}
    module = event.get("module")
    if not module:
        answer["error"] = "module not set"
        answer["code"] = -10000
        return answer
    try:
        answer["result"] = load(module).run(event.get("params", {}))
        json.dumps(answer)
    except Exception as error:
        print(error, file=sys.stderr)
        answer["error"] = str(error)
        answer["code"] = -10001
        answer["result"] = {}
    return answer
)";

bool IsPacked(const AppData& app) { return app.template_ == kKind; }

// A plain search in the text: a mention in a comment counts too, which only makes the archive
// larger.
bool NeedsPackages(const AppServerless& node) {
    return node.code.find("pymysql") != std::string::npos || node.code.find("requests") != std::string::npos;
}

// The handle has to be kept for as long as the function is worked on, since it holds the lock. An
// empty one means that the wait was stopped.
state::LockHandle LockFunction(state::Locks& locks, const std::string& function, const std::stop_token& stop) {
    state::LockHandle held = locks.WaitForLock("scf#" + function, stop);
    if (!held) base::ThrowInternal("the deployment was canceled");
    return held;
}

}  // namespace

Deployments::Deployments(storage::Databases& databases, state::Locks& locks, workflows::Workflows& workflows,
                         Snippets& snippets, CloudFunctions& functions, std::filesystem::path folder)
    : databases_(databases),
      locks_(locks),
      workflows_(workflows),
      snippets_(snippets),
      functions_(functions),
      folder_(std::move(folder)) {}

void Deployments::Start() {
    // Done on a worker because the service may take up to a minute to answer, and starting
    // shouldn't wait for it.
    if (functions_.AreOn()) workers_.Post([this] { functions_.CreateScfNameSpace(stopping_.get_token()); });
}

bool Deployments::Concerns(const WorkflowData& document) const {
    return functions_.AreOn() && std::ranges::any_of(document.apps, IsPacked);
}

// Depends on project, workflow and mode only, so saving a document again leads to the same
// function: project "demo", workflow 7 and mode "run" give "demo_7_run". NameOf replaces a name
// that the service wouldn't take.
std::string Deployments::FunctionOf(const WorkflowData& document) {
    return CloudFunctions::NameOf(fmt::format("{}_{}_{}", document.project, document.workflowId, document.mode));
}

std::string Deployments::GetPythonScfCode(const std::string& project, const AppData& app) {
    const engine::Settings settings(app.parameters);
    const std::string snippet = settings.Text("snippet");
    // A referenced snippet is looked up anew at this point, so a change to it changes the node's
    // MD5 and leads to an upload. With any other operation the code stored in the node itself
    // counts.
    if (!snippet.empty() && settings.Text("snippet_operation") == "reference")
        return snippets_.CodeToRun(project, snippet);
    return settings.Text("code");
}

// The records that the function has once it is deployed. Those of snippets are kept by SnippetUses.
std::vector<AppServerless> Deployments::NodesOf(const WorkflowData& document) {
    std::vector<AppServerless> nodes;
    for (const AppData& app : document.apps) {
        if (!IsPacked(app)) continue;
        AppServerless node{.project = document.project,
                           .user = document.user,
                           .workflowId = document.workflowId,
                           .mode = document.mode,
                           .nodeId = app.instId,
                           .name = app.name,
                           .funcName = FunctionOf(document),
                           .code = GetPythonScfCode(document.project, app)};
        node.md5 = base::MD5(node.code);
        nodes.push_back(std::move(node));
    }
    return nodes;
}

// Compares the nodes given with their records by MD5. A node that was taken out of the document
// therefore doesn't cause an upload by itself. An empty list would count as deployed.
bool Deployments::IsDeployed(const std::vector<AppServerless>& nodes) {
    return databases_.Main().Read([&](storage::Connection& connection) {
        return std::ranges::all_of(nodes, [&](const AppServerless& node) {
            return connection.Count<AppServerless>("where workflow_id=? and func_name=? and node_id=? and md5=?",
                                                   node.workflowId, node.funcName, node.nodeId, node.md5) > 0;
        });
    });
}

void Deployments::CreateOrUpdatePythonScfByWorkflowId(const WorkflowData& document, const std::stop_token& stop) {
    if (!Concerns(document)) return;
    // A first look without the lock, so that the usual case of unchanged code doesn't wait for
    // somebody else's upload.
    if (IsDeployed(NodesOf(document))) return;
    const state::LockHandle held = LockFunction(locks_, FunctionOf(document), stop);
    // Somebody else may have deployed it meanwhile, and a snippet may have changed.
    const std::vector<AppServerless> nodes = NodesOf(document);
    // Concerns has made sure of at least one packed node, which Upload relies on.
    if (!IsDeployed(nodes)) Upload(nodes, stop);
}

std::string Deployments::CreateWorkflowPythonCodeZipFile(const std::vector<AppServerless>& nodes) const {
    CodeArchive archive;
    archive.Add("index.py", kEntry);
    // The file name without ".py" is what an event has to give as "module": node "n1" lies in
    // nodes/n1.py, where the entry script looks for it.
    for (const AppServerless& node : nodes) archive.Add("nodes" / base::Segment(node.nodeId + ".py"), node.code);
    if (std::ranges::any_of(nodes, NeedsPackages)) {
        if (!std::filesystem::exists(folder_ / kPackages))
            base::ThrowInternal(
                fmt::format("the code needs pymysql or requests, but the server has no {}", kPackages),
                base::Because("no_packages").At("code").With("name", kPackages).OnPages("mend.no_packages"));
        archive.AddAll(folder_ / kPackages);
    }
    return archive.Finish();
}

void Deployments::Upload(const std::vector<AppServerless>& nodes, const std::stop_token& stop) {
    // All nodes come from one document, so they share the function's name and the first can stand
    // for them. The list must not be empty.
    const AppServerless& any = nodes.front();
    // Packed before the records are dropped: if the packages are missing, this throws while
    // records and function are still as they were.
    const std::string archive = CreateWorkflowPythonCodeZipFile(nodes);
    // Cut off from here on, nobody knows which code is there.
    Forget(any.funcName);
    // Asking first spares sending the whole archive for a creation that would be refused.
    // CreateFunction may still return false if the function has appeared since, and then its code
    // is replaced as well.
    if (functions_.Has(any.funcName, stop) ||
        !functions_.CreateFunction(any.funcName, archive, "Python3.9", kTimeout, stop))
        functions_.UpdatePython36Function(any.funcName, archive, stop);
    functions_.WaitUntilActive(any.funcName, stop);
    // Written last, so that an upload that failed or was canceled leaves no records and the next
    // call uploads again. A function that isn't active after half a minute is recorded all the
    // same.
    databases_.Main().Write([&](storage::Connection& connection) {
        for (AppServerless node : nodes) connection.Insert(node);
    });
    base::log::Warning("workflowId:{}, the cloud function {} has new code", any.workflowId, any.funcName);
}

// Removes the records of all nodes in the function at once, since they are replaced together.
void Deployments::Forget(const std::string& function) {
    databases_.Main().Write(
        [&](storage::Connection& connection) { connection.Delete<AppServerless>("where func_name=?", function); });
}

// Unlike workflow functions, these hold a single script and are not updated: one that is active
// under this name is taken as it is, without comparing the code.
void Deployments::CreateScriptFunction(const AppServerless& script, const std::string& runtime,
                                       std::string_view extension, std::int64_t timeout, const std::stop_token& stop) {
    const state::LockHandle held = LockFunction(locks_, script.funcName, stop);
    // Somebody else may have created it meanwhile.
    if (functions_.IsActive(script.funcName, stop)) return;
    const std::string archive = CreateCodeZipFile(script.code, extension);
    // False if a function of this name exists but wasn't active yet. Its code stays, no record is
    // written, and the wait below is for that function.
    const bool is_new = functions_.CreateFunction(script.funcName, archive, runtime, timeout, stop);
    // Nothing would ever delete the record of a workflow that isn't stored.
    if (is_new && script.workflowId > 0)
        databases_.Main().Write([&](storage::Connection& connection) {
            // The node may have a record of an earlier function under another name. It is replaced
            // in the same Write as the new one goes in.
            connection.Delete<AppServerless>("where workflow_id=? and mode=? and node_id=? and func_name<>''",
                                             script.workflowId, script.mode, script.nodeId);
            AppServerless row = script;
            connection.Insert(row);
        });
    functions_.WaitUntilActive(script.funcName, stop);
}

// The job owns its copies of the document and the callback, so the caller needn't keep them.
// `then` is called on the worker, with a null pointer if all went well or nothing had to be done.
void Deployments::Deploy(WorkflowData document, std::function<void(std::exception_ptr)> then) {
    workers_.Post([this, document = std::move(document), then = std::move(then)] {
        std::exception_ptr failure;
        try {
            CreateOrUpdatePythonScfByWorkflowId(document, stopping_.get_token());
        } catch (...) {
            // Catches everything, not only base::Error, because the callback is the only way for
            // the caller to learn of a failure.
            failure = std::current_exception();
        }
        // Outside the try, so an exception from the callback isn't handed back to it as a failed
        // deployment.
        then(failure);
    });
}

// Takes only the id and reads the document when the job runs, so that it deploys what is stored by
// then. A workflow that yields no document is passed over.
void Deployments::DeployLater(std::int64_t workflow_id) {
    if (!functions_.AreOn()) return;
    workers_.Post([this, workflow_id] {
        try {
            if (const auto document = workflows_.GetWorkflowData(workflow_id))
                CreateOrUpdatePythonScfByWorkflowId(*document, stopping_.get_token());
        } catch (const base::Error& error) {
            // Nobody waits for this job, so the log is the only place where its failure shows.
            base::log::Error("CreateOrUpdatePythonScfByWorkflowId, workflowId:{}: {}", workflow_id, error.what());
        }
    });
}

void Deployments::Follow(const workflows::Change& change) {
    // Changes without a state after them or without a document are passed over, and so are
    // documents with no packed node, which spares the workers a job.
    if (change.after && change.document && Concerns(*change.document)) DeployLater(change.Id());
}

void Deployments::Stop() {
    // Comes before the workers are stopped, so that jobs waiting for a lock or for the service see
    // the request and end early.
    stopping_.request_stop();
    workers_.Stop();
}

}  // namespace workspace
