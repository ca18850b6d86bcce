/*
 * Turns JSON text into a workflow document that belongs to the caller. It parses the text,
 * replaces project and user by the caller's, drops what earlier runs left in the nodes, and has
 * the result verified.
 */
#include "api/workflows/read_document.h"

#include "api/frame/caller.h"
#include "api/frame/request_record.h"
#include "workflows/custom_apps/custom_apps.h"
#include "workflows/document/verify.h"

namespace api {

workflows::WorkflowData ReadDocument(std::string_view text, const Caller& caller, const workflows::NodeTypes& types,
                                     workflows::CustomApps& custom_apps, const config::Catalogues& catalogues) {
    // Kept beside the typed document because the verification also gets the members as they were
    // sent. JSON that isn't an object is verified as an empty one.
    json::Value body;
    workflows::WorkflowData document;
    try {
        body = json::Parse(text);
        json::Read(body, document);
    } catch (const base::Error& error) {
        throw caller.InvalidRequest(error.what());
    }
    CheckLength(TextKind::Name, "name", document.name);
    document.project = caller.project;
    document.user = caller.user;
    // The nodes' inputs and outputs from an earlier run are no part of the workflow.
    for (workflows::AppData& app : document.apps) app.runtime.emplace();
    workflows::VerifyWorkflow(
        body.is_object() ? body.get_object() : json::Object(), document, types,
        [&](const std::string& uid) { return custom_apps.GetKnownCustomApp(caller.project, uid).has_value(); },
        catalogues, caller.lang);
    return document;
}

}  // namespace api
