/*
 * Lists workflow templates, shows one, and copies one into the caller's project; hosted servers
 * refuse all three. Clone turns the stored text into a checked document through ReadDocument, then
 * gives it new secrets and removes references to things on the template's own server. It switches
 * the copy off and leaves it to Save to find a free address. The clone is counted only after it
 * has been saved.
 */
#include "api/workflows/templates.h"

#include <fmt/chrono.h>

#include <algorithm>

#include "api/frame/routes.h"
#include "api/workflows/read_document.h"
#include "base/crypto/crypto.h"
#include "base/log/log.h"
#include "base/reason.h"
#include "config/settings.h"
#include "engine/number.h"
#include "workflows/bundle.h"
#include "workflows/document/node_types.h"
#include "workflows/templates/templates.h"
#include "workflows/workflow_saver.h"

namespace api {
namespace {

constexpr std::int64_t kMaxPage = 100;

struct TemplateId {
    std::int64_t templateId = 0;
};
BOOST_DESCRIBE_STRUCT(TemplateId, (), (templateId))

constexpr int kMaxAddresses = 60;  // of which one must be free

// Everybody has seen those of the template.
void RenewSecrets(workflows::AppData& app, const workflows::NodeType& type) {
    // Only start nodes get new secrets; password settings of other nodes stay as they are in the
    // template.
    if (!type.starts) return;
    // Without a verification a secret would have no meaning, and the save would refuse it.
    const json::Value* const verification = app.parameters.if_contains("login_verification");
    // A missing setting and an empty one both mean that there is no verification.
    const bool verifies = verification && *verification != "";
    for (const workflows::NodeSetting& setting : type.settings) {
        if (setting.kind != "password") continue;
        const json::Value* const known = app.parameters.if_contains(setting.key);
        // An API with a verification gets a value for each of its password settings, even one that
        // the template lacks. Other start nodes get a new value only where the template had one,
        // so an unset secret stays unset.
        if (type.api ? verifies : known && *known != "") app.parameters[setting.key] = base::RandomHex(16);
    }
}

// Replaces numbers by which the template's own server knew something. They mean something else here.
void Forget(json::Value& value) {
    // No server gives this number to anything, so the editor marks the node, and a run of it fails. Without a number,
    // the node would take the project's default.
    constexpr std::int64_t kNothing = (std::int64_t(1) << 53) - 1;
    // Each element is handled by itself, so a list keeps its length.
    if (json::Array* const list = value.if_array()) std::ranges::for_each(*list, Forget);
    else if (value.is_string()) {
        // Text stays text: "17" becomes "9007199254740991". Zero, negative numbers and text that
        // yields no positive number are left alone.
        if (engine::ToInteger(value.get_string()) > 0) value = std::to_string(kNothing);
    } else if (value.is_int64() && value.get_int64() > 0) value = kNothing;
}

// Goes by the kind of a setting, not by its key, so it works for any node type that declares one
// of these kinds.
void ForgetReferences(workflows::AppData& app, const workflows::NodeType& type) {
    constexpr std::string_view kNumbered[] = {"credential", "knowledge", "knowledges",
                                              "mcp-tools",  "workflow",  "workflows"};
    for (const workflows::NodeSetting& setting : type.settings)
        if (json::Value* const value = app.parameters.if_contains(setting.key);
            value && std::ranges::find(kNumbered, setting.kind) != std::end(kNumbered))
            Forget(*value);
}

// The address of a copy ends in the second in which it was made.
void GiveAddress(workflows::WorkflowData& document, const workflows::NodeTypes& types, base::Time time) {
    // Fourteen digits in the server's local time, from year to second, so two copies made within
    // one second would get the same address.
    const std::string function =
        fmt::format("{:%Y%m%d%H%M%S}", fmt::localtime(std::chrono::system_clock::to_time_t(time)));
    // Nodes that aren't APIs, and APIs without this setting, are left unchanged.
    for (workflows::AppData& app : document.apps)
        if (types.Traits(app.template_).api && app.parameters.contains("function"))
            app.parameters["function"] = function;
}

}  // namespace

void TemplateApi::Register(Routes& routes) {
    const auto refuse_hosted = [this] {
        if (settings_.isCloudQuenriftHost) throw base::Error(base::codes::kPermissionDenied);
    };
    routes.Post("/workflow_template/list", Right::Public,
                [this, refuse_hosted](const Caller&, const workflows::TemplateQuery& request) {
                    refuse_hosted();
                    workflows::TemplateQuery query = request;
                    // No page has more than 100 entries, whatever the request asks for.
                    query.limit = std::min(accounts::PageLimit(query.limit), kMaxPage);
                    query.offset = accounts::PageOffset(query.offset);
                    const auto page = workflows_.templates.GetWorkflowTemplateList(query);
                    Result answer = List(page.total, page.list);
                    // Set only when true; otherwise the answer lacks this member.
                    if (page.isServiceAway) answer.value->as_object()["isServiceAway"] = true;
                    return answer;
                });

    // Whatever code the error had, the caller gets kInternal, with the reason and the text of the
    // original error attached. Both detail and clone use this.
    const auto get = [this](std::int64_t id) {
        try {
            return workflows_.templates.GetWorkflowTemplate(id);
        } catch (const base::Error& error) {
            throw base::Failure(base::codes::kInternal, std::string(base::codes::kInternal), base::WholeReasonOf(error),
                                error.what());
        }
    };
    routes.Post("/workflow_template/detail", Right::Public,
                [refuse_hosted, get](const Caller&, const TemplateId& request) {
                    refuse_hosted();
                    return Ok(get(request.templateId));
                });

    routes.Post("/workflow_template/clone", Right::Write,
                [this, refuse_hosted, get](const Caller& caller, const TemplateId& request) {
                    refuse_hosted();
                    return Ok(json::Object{{"workflowId", Clone(caller, get(request.templateId))}});
                });
}

std::int64_t TemplateApi::Clone(const Caller& caller, const workflows::WorkflowTemplate& found) {
    json::Value stored;
    try {
        stored = json::Parse(found.apps);
    } catch (const base::Error& error) {
        throw caller.Refusal(base::codes::kInvalidParams, "invalid_request_param", error.what());
    }
    // The template's name, description and engine replace those in the stored text. JSON that
    // isn't an object is passed on unchanged to ReadDocument.
    if (auto* members = stored.if_object()) {
        (*members)["name"] = "[Template] " + found.name;
        (*members)["desc"] = found.desc;
        (*members)["engine"] = found.engine;
    }
    // Written back to text because ReadDocument takes text; the copy thus goes through the same
    // checks as any document from outside.
    workflows::WorkflowData document =
        ReadDocument(json::Text(stored), caller, workflows_.types, workflows_.customApps, catalogues_);
    for (workflows::AppData& app : document.apps) {
        const workflows::NodeType& type = workflows_.types.Traits(app.template_);
        RenewSecrets(app, type);
        ForgetReferences(app, type);
    }
    // Clears any id that the stored text carried, as the copy is a workflow of its own.
    document.workflowId = 0;
    // It came from outside: a person looks at it before its trigger goes live.
    document.enabled = false;
    document.agentEnabled = false;
    const std::int64_t id = WithErrorMessage([&] { return Save(caller, document); });
    try {
        // By now the copy exists, so a failure to count it is only logged. An error here would
        // tell the caller that cloning failed, and a second try would make another copy.
        workflows_.templates.IncrTemplateClone(found.templateId);
    } catch (const base::Error& error) {
        base::log::Error("The copy of template {} isn't counted: {}", found.templateId, error.what());
    }
    return id;
}

// Changes the addresses in `document` itself at each try and returns the id of the new workflow.
std::int64_t TemplateApi::Save(const Caller& caller, workflows::WorkflowData& document) {
    const base::Time now = base::Now();
    // The time is taken once, and each try moves one second on from it: if the address ending in
    // second 53 is taken, the next ends in 54. Any error other than a taken address ends the loop
    // at once, and so does a taken one when `later` has reached 60.
    for (int later = 0;; ++later) {
        GiveAddress(document, workflows_.types, now + std::chrono::seconds(later));
        try {
            return workflows_.saver.CreateWorkflow(caller.lang, caller.project, caller.user, document).id;
        } catch (const base::Error& error) {
            // Another copy was made in the same second.
            if (base::WholeReasonOf(error).page != "error.address_taken" || later == kMaxAddresses) throw;
        }
    }
}

}  // namespace api
