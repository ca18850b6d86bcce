/*
 * Derives the address of a workflow from the settings of its API start node and keeps the api
 * table in step with saves. Check comes first: it refuses bad settings and puts the address into
 * the workflow's trigger token. Write relies on that token to find a clash, then replaces the row.
 * Both get the settings from ReadSettings, so what was checked is also what is stored.
 */
#include "workflows/bindings/published_apis.h"

#include <algorithm>

#include "base/reason.h"
#include "base/text/values.h"
#include "workflows/document/live_start.h"

namespace workflows {
namespace {

bool IsPublished(const Workflow& workflow) {
    return workflow.triggerApp == "sync-api" || workflow.triggerApp == "async-api";
}

// Strings are taken without the quotes that json::Text would add; a password given as the number 7
// becomes "7".
std::string TextOf(const json::Value& value) {
    if (value.is_null()) return {};
    return value.is_string() ? std::string(value.get_string()) : json::Text(value);
}

// What the start node says, without what its kind of verification doesn't use.
API ReadSettings(const Workflow& workflow, const WorkflowData& document) {
    API api{.workflowId = workflow.id,
            .name = workflow.name,
            .project = workflow.project,
            .user = workflow.user,
            .enabled = workflow.enabled};
    const AppData* const start = LiveStart(document, workflow.triggerApp);
    // Without a live start node the settings stay empty, and Check then refuses the empty method.
    if (!start) return api;
    const auto read = [&](std::string_view key, std::string& target) {
        if (const json::Value* value = start->parameters.if_contains(key)) target = base::Trim(TextOf(*value));
    };
    read("login_verification", api.loginVerification);
    read("header_token", api.headerToken);
    read("header_user", api.headerUser);
    read("header_password", api.headerPassword);
    read("module", api.module);
    read("function", api.function);
    read("method", api.method);
    read("whitelist_ips", api.whitelistIps);

    // Secrets that the chosen kind doesn't use never reach the table. A missing word clears
    // nothing, so HasValidVerification can still see a token beside it and refuse.
    if (api.loginVerification == "None" || api.loginVerification == "Password") api.headerToken.clear();
    if (api.loginVerification == "None" || api.loginVerification == "Token") {
        api.headerUser.clear();
        api.headerPassword.clear();
    }
    return api;
}

// Only the address gets the capitals; the stored method stays as it was written.
std::string MethodOf(const API& api) {
    std::string method = api.method;
    std::ranges::transform(method, method.begin(), [](char c) { return c >= 'a' && c <= 'z' ? char(c - 32) : c; });
    return method;
}

// Method "post", project "p", module "m" and function "f" give "POST /v1/api/p/m/f".
std::string TokenOf(const API& api) {
    return MethodOf(api) + " /v1/api/" + api.project + "/" + api.module + "/" + api.function;
}

// A slash would blur where the module ends: "a/b" with "c" and "a" with "b/c" would share an
// address. "." and ".." are steps in a path, which clients resolve before they call.
bool IsPathSegment(std::string_view name) {
    return !name.empty() && name != "." && name != ".." && name.find('/') == std::string_view::npos;
}

}  // namespace

void PublishedApis::Check(Change& change) {
    if (!change.after || !change.document || !IsPublished(*change.after)) return;
    const API api = ReadSettings(*change.after, *change.document);
    const auto refuse = [&](std::string_view key) {
        throw base::Error(base::codes::kInternal, std::string(texts_.Text(change.language, key)));
    };
    if (MethodOf(api) != "GET" && MethodOf(api) != "POST") refuse("notice_api_method_invalid");
    if (!IsPathSegment(api.module) || !IsPathSegment(api.function)) refuse("notice_api_path_invalid");
    if (!api.HasValidVerification()) refuse("notice_api_verification_invalid");
    if (api.loginVerification == "Token" && api.headerToken.empty()) refuse("notice_token_required");
    if (api.loginVerification == "Password" && (api.headerUser.empty() || api.headerPassword.empty()))
        refuse("notice_user_pwd_field_required");
    change.after->triggerToken = TokenOf(api);
}

void PublishedApis::Write(storage::Connection& connection, const Change& change) {
    // Only the enabled flag has changed.
    if (change.before && change.after && change.before->md5 == change.after->md5) {
        // The same md5 means the same document, so the other settings still hold. For a workflow
        // without a row this changes nothing.
        connection.Update<API>("enabled=? where workflow_id=?", change.after->enabled, change.Id());
        return;
    }
    // Deleting first serves every other case: a deleted workflow, one that is no longer published,
    // and new settings, which are inserted below.
    connection.Delete<API>("where workflow_id=?", change.Id());
    if (!change.after || !change.document || !IsPublished(*change.after)) return;
    const std::string& token = change.after->triggerToken;
    // The workflow itself is left out, so it can keep its address. The old row is already deleted
    // here, so a refusal must roll back the whole transaction.
    if (connection.Count<Workflow>("where trigger_token=? and id<>?", token, change.Id()) > 0)
        base::ThrowInternal(token + " is existed, use another", base::OnPages("error.address_taken"));
    API api = ReadSettings(*change.after, *change.document);
    connection.Insert(api);
}

std::vector<std::string> PublishedApis::GetAPIModuleList(std::string_view project) {
    return databases_.Main().Read([&](storage::Connection& connection) {
        return connection.List<std::string>("select distinct module from api where project=? order by module", project);
    });
}

accounts::Page<API> PublishedApis::GetAPIListV2(const ApiFilter& filter) {
    // An empty module and an enabled of -1 switch their conditions off, which is why both are
    // passed twice. The patterns from storage::Containing must use the same "!" as escape.
    const std::string where =
        "where project=? and lower(name) like lower(?) escape '!' and lower(`function`) like lower(?) escape '!' "
        "and (?='' or module=?) and (?=-1 or enabled=?)";
    const std::string name = storage::Containing(filter.name);
    const std::string function = storage::Containing(filter.function);
    const int enabled = filter.enabled ? *filter.enabled : -1;

    // The total ignores limit and offset: three matches with a limit of 1 give one entry and a
    // total of 3.
    return databases_.Main().Read([&](storage::Connection& connection) {
        return accounts::Page<API>{
            .total = connection.Count<API>(where, filter.project, name, function, filter.module, filter.module, enabled,
                                           enabled),
            .list = connection.Select<API>(where + " order by id desc limit ? offset ?", filter.project, name, function,
                                           filter.module, filter.module, enabled, enabled,
                                           accounts::PageLimit(filter.limit), accounts::PageOffset(filter.offset))};
    });
}

}  // namespace workflows
