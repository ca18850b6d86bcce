/*
 * Answers the routes for a project's MCP servers: their list, the config text as a whole, and the
 * removal, switch, tools and probe of a single one. Stored data is read through Reading and
 * changed within Guarded, and these two decide how much of a failure the caller learns. The config
 * and the choice of tools are saved through VersionedSave, which gets the new value, a way to read
 * the present one and a way to write. What it reads back must be built like the value given to
 * WithVersion in the matching answer.
 */
#include "api/agents/external_mcp.h"

#include <fmt/format.h>

#include <algorithm>

#include "agents/cards/agent_cards.h"
#include "agents/mcp/external_mcps.h"
#include "api/frame/masking.h"
#include "api/frame/routes.h"
#include "base/json/page_text.h"
#include "base/text/values.h"
#include "http/client/client.h"

namespace api {
namespace {

using agents::ExternalMCPView;
using base::codes::kInternal;
using base::codes::kInvalidParams;
using base::codes::kNotExist;

struct ExternalMCPConfigSaveRequest {
    std::string content;
};
BOOST_DESCRIBE_STRUCT(ExternalMCPConfigSaveRequest, (), (content))

struct ServerId {
    std::string id;

    // Trims a copy and refuses a blank id, so handlers use this result and not `id` itself.
    std::string Checked() const {
        std::string checked(base::Trim(id));
        if (checked.empty()) base::ThrowInvalid("id required");
        return checked;
    }
};
BOOST_DESCRIBE_STRUCT(ServerId, (), (id))

struct ExternalMCPToggleRequest : ServerId {
    bool enabled = false;
};
BOOST_DESCRIBE_STRUCT(ExternalMCPToggleRequest, (ServerId), (enabled))

struct ExternalMCPToolsRequest : ServerId {
    bool all = false;
    // Absent and empty differ: without `all`, an absent list is refused, while an empty one is
    // passed on as a choice of no tools.
    std::optional<std::vector<std::string>> names;
};
BOOST_DESCRIBE_STRUCT(ExternalMCPToolsRequest, (ServerId), (all, names))

// The tools that agents may use; with `all`, also those that the server gets later.
struct ChosenTools {
    bool all = false;
    std::vector<std::string> names;
};
BOOST_DESCRIBE_STRUCT(ChosenTools, (), (all, names))

ChosenTools ToolsOf(const ExternalMCPView& server) {
    // Leaves the names out when all tools are on, just as the route that saves them does.
    // Otherwise the same choice would have two forms, and its version would depend on names that
    // do not count.
    if (server.allToolsEnabled) return {.all = true};
    return {.names = server.enabledToolNames};
}

// Callers learn which server is missing or what is wrong with their text, and of other failures only `otherwise`.
template <class Work>
auto Guarded(const Work& work, std::string_view otherwise = kInternal, const base::Reason& reason = {}) {
    // Catches base::Error alone; other exceptions pass through unchanged. The refusals thrown in
    // the handler are not caught again by this try.
    try {
        return work();
    } catch (const base::Error& error) {
        if (error.Code() == kNotExist) base::ThrowInvalid("not found", base::OnPages("error.not_exist"));
        // Only for callers that gave no text of their own. Under Reading, a complaint about the
        // stored config is not about what the caller sent, so it becomes the general failure
        // below.
        if (error.Code() == kInvalidParams && otherwise == kInternal) throw;
        // The original message and its cause go along as the cause of the new error, not as its
        // message.
        throw base::Failure(kInternal, std::string(otherwise), reason,
                            std::string(error.what()) + ": " + error.Cause());
    }
}

template <class Work>
auto Reading(const Work& work) {
    return Guarded(work, "external mcp config invalid", base::OnPages("external_servers.damaged"));
}

// Arguments and addresses often hold keys, too, in any part but the server's name.
void HideSecrets(ExternalMCPView& server) {
    Mask(server.token);
    for (std::string& argument : server.args) Mask(argument);
    // Without an address there is nothing to take apart, and it stays empty.
    if (server.url.empty()) return;
    try {
        const http::Destination to = http::DestinationOf(server.url);
        // Scheme, host and port are put together anew, so path and query, where a key may sit, are
        // replaced by one mask.
        server.url = fmt::format("{}://{}:{}/{}", to.scheme, to.host, to.port, kMask);
    } catch (const base::Error&) {
        // An address that cannot be taken apart is masked as one text, rather than sent as it is.
        Mask(server.url);
    }
}

}  // namespace

// Whoever adds a server wants to use it, and would otherwise look in vain for its tools.
void ExternalMcpApi::Save(const Caller& caller, const std::string& content) {
    const auto added = agents_.externalMcpFiles.SaveExternalMCPConfig(caller.project, content);
    // A save that brings no new server leaves the agents' cards alone, and needs no default agent.
    if (added.empty()) return;
    const agents::AgentCard own = agents_.cards.EnsureDefaultAgent(caller.user, caller.project, caller.lang);
    agents_.cards.AddExternalServers(own.uid, added);
}

void ExternalMcpApi::Register(Routes& routes) {
    routes.Post("/external_mcp/list", Right::Read, [this](const Caller& caller) {
        auto list = Reading([&] { return agents_.externalMcpFiles.ListExternalMCPFile(caller.project); });
        std::vector<json::Object> servers;
        for (ExternalMCPView& server : list) {
            // Holds for all callers, also those who may write. HideSecrets then covers the
            // arguments and the address for the others.
            server.token = base::MaskApiKey(server.token);
            if (!caller.MayWrite()) HideSecrets(server);
            // The version is taken from the choice of tools alone, the value that the tools route
            // compares, so a switched server does not make that choice outdated.
            servers.push_back(WithVersion(server, ToolsOf(server)));
        }
        return Ok(json::Object{{"list", json::ToValue(servers)}});
    });
    // The text goes out unmasked, so this route asks for Write, while the list is open to Read.
    routes.Get("/external_mcp/config", Right::Write, [this](const Caller& caller) {
        agents::ExternalMcpFiles& files = agents_.externalMcpFiles;
        // Read once: text, servers and version in the answer all stem from the same state of the
        // file.
        const std::string content = Reading([&] { return files.ReadExternalMCPConfig(caller.project); });
        return Ok(WithVersion(json::Object{{"path", files.ExternalMCPConfigPath(caller.project).native()},
                                           {"content", content},
                                           {"servers", files.ServersIn(content)}},
                              content));
    });
    routes.Put("/external_mcp/config", Right::Write,
               [this](const Caller& caller, const ExternalMCPConfigSaveRequest& request, const VersionedSave& save) {
                   agents::ExternalMcpFiles& files = agents_.externalMcpFiles;
                   // Reading wraps the look at the stored text, Guarded the write. A fault in the
                   // text just sent thus reaches the caller in its own words, a damaged file only
                   // as the general message.
                   return Ok(save.Replace(
                       "mcp.json/" + caller.project, request.content,
                       [&] { return Reading([&] { return files.ReadExternalMCPConfig(caller.project); }); },
                       [&] { Guarded([&] { Save(caller, request.content); }); }));
               });
    routes.Delete("/external_mcp/:id", Right::Write, [this](const Caller& caller, const ServerId& request) {
        Guarded([&] { agents_.externalMcpFiles.DeleteExternalMCPFile(caller.project, request.Checked()); });
        return Ok();
    });
    routes.Put("/external_mcp/:id/toggle", Right::Write,
               [this](const Caller& caller, const ExternalMCPToggleRequest& request) {
                   Guarded([&] {
                       agents_.externalMcpFiles.ToggleExternalMCPFile(caller.project, request.Checked(),
                                                                      request.enabled);
                   });
                   return Ok();
               });
    routes.Put("/external_mcp/:id/tools", Right::Write,
               [this](const Caller& caller, const ExternalMCPToolsRequest& request, const VersionedSave& save) {
                   // Checked before anything else, as the trimmed id goes into the save's key, the
                   // search and the write.
                   const std::string id = request.Checked();
                   if (!request.all && !request.names) base::ThrowInvalid("names required");
                   // `all` wins over names sent with it: with all = true and names = ["x"], the
                   // write gets no list and the value to save has an empty one.
                   const auto names = request.all ? std::nullopt : request.names;
                   agents::ExternalMcpFiles& files = agents_.externalMcpFiles;
                   return Ok(save.Replace(
                       "mcp tools/" + caller.project + "/" + id,
                       ChosenTools{request.all, names.value_or(std::vector<std::string>())},
                       [&] {
                           const auto list = Reading([&] { return files.ListExternalMCPFile(caller.project); });
                           const auto server = std::ranges::find(list, id, &ExternalMCPView::id);
                           // A server that is not in the list reads as one without chosen tools;
                           // this step does not refuse it.
                           return server == list.end() ? ChosenTools() : ToolsOf(*server);
                       },
                       [&] { Guarded([&] { files.SetExternalMCPEnabledTools(caller.project, id, names); }); }));
               });
    routes.Post("/external_mcp/:id/refresh", {Right::Write, Body::FormOrJson},
                [this](const Caller& caller, const ServerId& request) {
                    const std::string id = request.Checked();
                    const auto probe = Guarded([&] { return agents_.externalMcps.Refresh(caller.project, id); });
                    // No probe at all means that there is no such server. One that was found but
                    // failed is still answered with Ok, as connected = false with its error.
                    if (!probe) base::ThrowInvalid("not found", base::OnPages("error.not_exist"));
                    json::Object answer{{"connected", !probe->error}, {"tools", json::ToValue(probe->tools)}};
                    if (probe->error) answer["error"] = *probe->error;
                    if (!probe->reason.page.empty()) answer["text"] = json::PageText(probe->reason);
                    return Ok(answer);
                });
}

}  // namespace api
