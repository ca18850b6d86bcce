/*
 * Serves the version history of a workflow through three routes: one lists the versions, one
 * returns a single version with its document, and one goes back to an earlier version. Each
 * handler first calls `CheckVersionWorkflow`, because the calls that list and fetch versions take
 * the workflow's id without a project and could not tell whose it is. Callers who may only read
 * get digests and settings masked. The handlers capture `this`, so the object must live as long as
 * its routes can be called.
 */
#include "api/workflows/workflow_versions.h"

#include "api/frame/masking.h"
#include "api/frame/routes.h"
#include "api/workflows/lost_tools.h"
#include "api/workflows/secrets.h"
#include "workflows/version_summary.h"
#include "workflows/workflow_saver.h"

namespace api {

namespace {

using base::codes::kNotExist;
using base::codes::kPermissionDenied;

struct VersionListRequest {
    std::int64_t workflowId = 0;
    std::int64_t limit = 0;
    std::int64_t offset = 0;
};
BOOST_DESCRIBE_STRUCT(VersionListRequest, (), (workflowId, limit, offset))

struct VersionRequest {
    std::int64_t workflowId = 0;
    std::int64_t version = 0;
};
BOOST_DESCRIBE_STRUCT(VersionRequest, (), (workflowId, version))

// Beside the version to which somebody goes back: what that person sees of the workflow.
struct SeenWorkflow {
    // Optional, so that a value left out of the request stays distinct from a version 0, an empty
    // digest or a `false`. All three go to the saver as they came.
    std::optional<std::int64_t> currentVersion;
    std::optional<std::string> currentDigest;
    std::optional<bool> wasEnabled;
};
BOOST_DESCRIBE_STRUCT(SeenWorkflow, (), (currentVersion, currentDigest, wasEnabled))

struct ListedVersion : workflows::WorkflowVersion {
    // What the summary says when this server has written it.
    bool isFirst = false;
    std::int64_t rolledBackTo = 0;

    static constexpr std::string_view kJsonOptional[] = {"isFirst", "rolledBackTo"};
};
BOOST_DESCRIBE_STRUCT(ListedVersion, (workflows::WorkflowVersion), (isFirst, rolledBackTo))

}  // namespace

void WorkflowVersionsApi::Register(Routes& routes) {
    routes.Post("/workflow/version/list", Right::Read, [this](const Caller& caller, const VersionListRequest& request) {
        CheckVersionWorkflow(caller, request.workflowId);
        const auto page = workflows_.GetWorkflowVersionList(request.workflowId, request.limit, request.offset);
        std::vector<ListedVersion> list;
        for (const workflows::WorkflowVersion& row : page.list) {
            // The row is copied into the base part; the two added fields keep their defaults until
            // the lines below derive them from the summary.
            ListedVersion& version = list.emplace_back(ListedVersion{row});
            version.isFirst = version.changeSummary == workflows::kFirstVersion;
            version.rolledBackTo = workflows::RolledBackTo(version.changeSummary);
            // With the digest, a reader could try out guesses of a masked password.
            if (!caller.MayWrite()) Mask(version.md5);
        }
        return List(page.total, list);
    });

    routes.Post("/workflow/version/get", Right::Read, [this](const Caller& caller, const VersionRequest& request) {
        CheckVersionWorkflow(caller, request.workflowId);
        const auto version = workflows_.GetWorkflowVersion(request.workflowId, request.version);
        if (!version) throw base::Error(kNotExist);
        workflows::VersionWithDocument answer = *version;  // without the rest of its row
        if (!caller.MayWrite()) {
            // Settings can only be masked in the parsed document, so the stored text is parsed,
            // masked and written out again. Callers who may write skip this and get the text as
            // stored.
            auto document = json::To<workflows::WorkflowData>(json::Parse(answer.apps));
            MaskSettings(document, types_);
            answer.apps = workflows::DocumentText(document);
            Mask(answer.md5);
        }
        return Ok(answer);
    });

    routes.Post("/workflow/version/rollback", Right::Write,
                [this](const Caller& caller, const VersionRequest& request, const SeenWorkflow& seen) {
                    CheckVersionWorkflow(caller, request.workflowId);
                    // Taken before the rollback, since the same call afterwards would look at a
                    // workflow that has already changed.
                    const auto tools = lost_tools_.ToolsOf(request.workflowId);
                    const std::int64_t version = WithErrorMessage([&] {
                        return saver_.RollbackWorkflowVersion(
                            caller.project, caller.user, request.workflowId, request.version,
                            {seen.currentVersion, seen.currentDigest, seen.wasEnabled});
                    });
                    // The number comes from the saver, not from `request.version`, which only
                    // names the version to go back to.
                    json::Object answer{{"newVersion", version}};
                    lost_tools_.AddTo(answer, caller, request.workflowId, tools);
                    return Ok(answer);
                });
}

void WorkflowVersionsApi::CheckVersionWorkflow(const Caller& caller, std::int64_t workflow_id) {
    const std::string project = workflows_.GetWorkflowProjectById(workflow_id);
    // An empty project means that no such workflow was found. This test must come first: an empty
    // name also differs from the caller's project, so an unknown id would otherwise be answered
    // with `kPermissionDenied`.
    if (project.empty()) throw base::Error(kNotExist, std::string(kNotExist), "workflow not exist");
    if (project != caller.project) throw base::Error(kPermissionDenied);
}

}  // namespace api
