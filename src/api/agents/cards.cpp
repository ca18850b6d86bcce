/*
 * Serves an agent's card through its life: listing, creating, reading, saving and deleting it, a
 * smaller route for its settings, and the setup of a model provider. Routes that take a uid fetch
 * the card through Need, which ties it to the caller's user and project. Create and update share
 * Fill, which copies the request onto a card and has it checked, and the caller of Fill stores the
 * result. ContentOf gives the part of a card that its version is made from, so reading and saving
 * must both use it.
 */
#include "api/agents/cards.h"

#include <fmt/format.h>

#include <algorithm>
#include <map>
#include <set>

#include "agents/cards/agent_cards.h"
#include "agents/cards/card_tools.h"
#include "agents/cards/selections.h"
#include "agents/goal/goal_agents.h"
#include "agents/mcp/external_mcp_files.h"
#include "agents/places/work_places.h"
#include "agents/skills/skill_names.h"
#include "agents/tools/host_info.h"
#include "agents/tools/platform/platform_tools.h"
#include "ai/bundle.h"
#include "ai/models/key_check.h"
#include "ai/models/llm_settings.h"
#include "ai/models/model_error.h"
#include "api/agents/card_view.h"
#include "api/agents/known_members.h"
#include "api/frame/routes.h"
#include "base/log/log.h"
#include "base/reason.h"
#include "base/text/values.h"
#include "workflows/workflows.h"

namespace api {

using agents::AgentCard;

// All that people edit of a card. What is left out is reset, but for the parent.
struct AgentRequest {
    std::string agentUid;
    std::string name;
    std::string description;
    std::string systemPrompt;
    std::string workDir;
    std::string avatar;
    // Null is stored as an empty selection, "[]".
    json::Value mcpTools;
    // For these lists, left out and empty differ: the first is stored as "null", the second as
    // "[]". Skills sent to create or update are the exception, as Fill stores "[]" for both.
    std::optional<std::vector<std::int64_t>> knowledges;
    std::optional<std::vector<std::string>> builtinTools;
    std::optional<std::vector<std::string>> skills;
    std::optional<std::vector<std::string>> subAgents;
    // Left out means on, as for compactionEnabled.
    std::optional<bool> enableThinking;
    // Left out keeps the card's parent, while an empty text removes it.
    std::optional<std::string> parentAgentUid;
    std::optional<bool> compactionEnabled;
    std::int64_t compactionMaxTokens = 0;
    std::int64_t compactionReserveTokens = 0;
    std::int64_t compactionKeepRecentTokens = 0;
};
BOOST_DESCRIBE_STRUCT(AgentRequest, (),
                      (agentUid, name, description, systemPrompt, workDir, avatar, mcpTools, knowledges, builtinTools,
                       skills, subAgents, enableThinking, parentAgentUid, compactionEnabled, compactionMaxTokens,
                       compactionReserveTokens, compactionKeepRecentTokens))

namespace {

struct AgentId {
    std::string agentUid;
};
BOOST_DESCRIBE_STRUCT(AgentId, (), (agentUid))

struct AgentListRequest {
    // "1" and "true" include the parts of other agents; any other text leaves them out.
    std::string includeSubAgents;
    std::int64_t workflowId = 0;  // only those that this workflow can use, by name
};
BOOST_DESCRIBE_STRUCT(AgentListRequest, (), (includeSubAgents, workflowId))

struct AgentToolsRequest {
    std::string agentUid;
    json::Value mcpTools;
    std::optional<std::vector<std::int64_t>> knowledges;
    std::optional<std::vector<std::string>> skills;
    std::optional<std::vector<std::string>> subAgents;
    std::string workDir;
};
BOOST_DESCRIBE_STRUCT(AgentToolsRequest, (), (agentUid, mcpTools, knowledges, skills, subAgents, workDir))

struct AgentQuickSetupRequest {
    std::string product;
    std::string apiKey;
    std::string model;
    bool check = false;  // asks the provider first, and stores nothing that it refuses
};
BOOST_DESCRIBE_STRUCT(AgentQuickSetupRequest, (), (product, apiKey, model, check))

// Throws Error when the provider refuses the key or doesn't know the model.
void CheckKey(ai::Completions& completions, const std::string& project, const AgentQuickSetupRequest& request) {
    try {
        // Without a model there is no name to test, so "auto" is passed in its place.
        ai::CheckKey(completions, project, request.product, request.apiKey,
                     request.model.empty() ? "auto" : request.model);
    } catch (const ai::ModelError& error) {
        // Refusals are told apart by their code, so that the page can point at the key or at the
        // model. Errors other than ModelError pass through unchanged.
        if (error.Why().code == "model_key")
            base::ThrowInvalid("the provider refuses the key", base::OnPages("agent.key_refused"));
        base::ThrowInvalid("the provider doesn't know the model",
                           base::OnPages("mend.model_name").With("name", request.model));
    }
}

// As it is stored: a list that was left out is "null".
std::string Stored(const auto& list) { return json::Text(json::ToValue(list)); }

// Throws Error when an agent has guessed the id of a server, which would then seem to be chosen. Others may name one
// that comes later.
void CheckServers(agents::Bundle& agents, const Caller& caller, const std::string& wanted, const std::string& before) {
    // Callers without this mark may name a server that doesn't exist yet.
    if (!caller.byStranger) return;
    // Only ids that are new to the card are checked. With a and b stored and b and c wanted, just
    // c is looked up, so a server that has since disappeared doesn't block other edits.
    const std::vector<std::string> known = agents::ParseMCPSelection(before).servers;
    std::vector<std::string> added = agents::ParseMCPSelection(wanted).servers;
    std::erase_if(added, [&](const std::string& id) { return std::ranges::find(known, id) != known.end(); });
    if (added.empty()) return;
    std::string all;
    // One pass both strikes out the ids that exist and gathers the names for the refusal. What is
    // left in `added` is unknown.
    for (const agents::ExternalMCPView& server : agents.externalMcpFiles.ListExternalMCPFile(caller.project)) {
        std::erase(added, server.id);
        all += fmt::format("\n{}{}: {}", agents::kExternal, server.id, server.name);
    }
    if (!added.empty())
        base::ThrowInvalid(fmt::format("there is no MCP server with the id {}. These exist:{}", added.front(), all));
}

// What was stored in another form is no reason to refuse other changes.
std::string StoredSelection(agents::Bundle& agents, const Caller& caller, const json::Value& wanted,
                            const AgentCard& before) {
    if (wanted.is_null()) return "[]";
    std::string text = json::Text(wanted);
    // An unchanged selection skips both checks below. It counts as unchanged only when its text is
    // identical to the stored one.
    if (text == before.mcpTools) return text;
    // The form is checked first, as CheckServers parses the text.
    agents::CheckMCPSelection(wanted);
    CheckServers(agents, caller, text, before.mcpTools);
    return text;
}

// Returns the card only if it belongs to this user in this project. A missing card and somebody
// else's get the same error, so the answer doesn't tell whether a uid exists.
AgentCard Need(agents::Bundle& agents, const Caller& caller, const std::string& uid) {
    auto card = agents.cards.FindOwn(uid, caller.user, caller.project);
    if (!card)
        throw base::Failure(base::codes::kPermissionDenied, "permission denied", base::OnPages("error.not_exist"));
    return *std::move(card);
}

// An empty uid stands for the caller's default agent, which is created if need be, so even reading
// the settings can store a card. Unlike Need alone, this reports a uid that doesn't exist
// separately.
AgentCard NeedForSettings(agents::Bundle& agents, const Caller& caller, const std::string& uid) {
    if (uid.empty()) return agents.cards.EnsureDefaultAgent(caller.user, caller.project, caller.lang);
    if (!agents.cards.GetAgentByUid(uid)) base::ThrowInvalid("agent not found", base::OnPages("error.not_exist"));
    return Need(agents, caller, uid);
}

// What a save of it replaces. Its skills also change when somebody adds one that only this agent has.
AgentRequest ContentOf(const AgentCard& card) {
    // Going through the view gives the lists the same form on both sides of a comparison, whatever
    // their stored text looks like. The view has "uid" where the request has "agentUid", so the
    // card's id isn't part of the content.
    auto content = json::To<AgentRequest>(ViewOf(card));
    // Left out, so that a skill added in the meantime doesn't make an open edit seem outdated.
    content.skills.reset();
    if (!content.subAgents) content.subAgents.emplace();  // so it is stored
    return content;
}

// The five members that the settings route also accepts. `view` is a local copy, so its values can
// be moved out.
json::Object SettingsOf(const AgentCard& card) {
    json::Object view = ViewOf(card);
    json::Object settings;
    for (const char* key : {"mcpTools", "knowledges", "skills", "subAgents", "workDir"})
        settings.emplace(key, std::move(view[key]));
    return settings;
}

// What it can use, itself or by another one of these cards that it calls. "platform" stands for the tools that manage
// this server.
json::Value AllToolsOf(const AgentCard& card, const std::vector<AgentCard>& all) {
    // Tools come from the card itself, from its parts and from the agents that it calls. If A
    // calls B, C is a part of A and D is neither, the tools of A, B and C count. This goes one
    // step deep: what B calls in turn isn't followed.
    const std::vector<std::string> called = agents::ParseJSONStringArray(card.subAgents);
    // The set drops duplicates and sorts the names, so the answer doesn't depend on the order of
    // the cards.
    std::set<std::string> tools;
    for (const AgentCard& other : all) {
        if (other.uid != card.uid && other.parentAgentUid != card.uid &&
            std::ranges::find(called, other.uid) == called.end())
            continue;
        for (std::string& tool : agents::ParseJSONStringArray(other.builtinTools)) tools.insert(std::move(tool));
        // A skill counts as managing when it brings at least one platform tool.
        const auto manages = [](const std::string& skill) { return !agents::PlatformToolsOf(skill).empty(); };
        // Strangers don't get what only the default agent's card has.
        if (!other.isDefault && std::ranges::any_of(agents::ParseJSONStringArray(other.skills), manages))
            tools.insert("platform");
    }
    return json::ToValue(std::vector<std::string>(tools.begin(), tools.end()));
}

// Only cards of the list that can be asked, and how many parts each has.
json::Array ListItems(const std::vector<AgentCard>& all, bool with_parts) {
    // Filled in a pass of its own, since a card may name one that comes later in the list. The
    // pointers stay valid because `all` isn't changed here.
    std::map<std::string, const AgentCard*> by_uid;
    std::map<std::string, std::int64_t> parts;
    for (const AgentCard& card : all) {
        by_uid[card.uid] = &card;
        if (!card.parentAgentUid.empty()) ++parts[card.parentAgentUid];
    }
    json::Array items;
    for (const AgentCard& card : all) {
        // A part that isn't listed has still been counted for its parent above.
        if (!with_parts && !card.parentAgentUid.empty()) continue;
        json::Object item = ViewOf(card);
        json::Array asked;
        // Uids that aren't among these cards, and those of parts, are dropped from the answer; the
        // stored card keeps them.
        for (const std::string& uid : agents::ParseJSONStringArray(card.subAgents))
            if (const auto other = by_uid.find(uid); other != by_uid.end() && other->second->parentAgentUid.empty())
                asked.emplace_back(uid);
        item["subAgents"] = std::move(asked);
        // For a card without parts, the lookup adds an entry of 0.
        item["componentCount"] = parts[card.uid];
        item["allTools"] = AllToolsOf(card, all);
        items.push_back(std::move(item));
    }
    return items;
}

}  // namespace

// They are its author's, who may be a colleague.
json::Array AgentCardApi::UsableIn(const Caller& caller, std::int64_t workflow) {
    // The workflow's id comes from the request, so its project is compared before anything about
    // its author is read.
    if (workflows_.GetWorkflowProjectById(workflow) != caller.project)
        throw base::Error(base::codes::kPermissionDenied);
    json::Array items;
    // The author's cards, not the caller's, are the ones listed, so the items carry few members
    // and no prompts or folders.
    const auto all = agents_.cards.GetAgentList(workflows_.GetWorkflowAuthorById(workflow), caller.project);
    for (const AgentCard& card : all)
        if (card.parentAgentUid.empty())
            items.push_back({{"uid", card.uid},
                             {"name", card.name},
                             {"allTools", AllToolsOf(card, all)},
                             {"isDefault", card.isDefault}});
    return items;
}

// Copies the request onto the card without storing it. Members left out are reset to their
// defaults, apart from the parent, so a caller has to send the whole content even for a small
// change. Throws when the selection or the finished card is refused.
void AgentCardApi::Fill(const Caller& caller, const AgentRequest& request, AgentCard& card) {
    // Taken before the first change, as the checks below compare the new card with the old one.
    // For a new card it holds just the user and the project.
    const AgentCard before = card;
    card.name = request.name;
    card.description = request.description;
    card.systemPrompt = request.systemPrompt;
    card.workDir = request.workDir;
    card.avatar = request.avatar;
    card.mcpTools = StoredSelection(agents_, caller, request.mcpTools, before);
    card.knowledges = Stored(request.knowledges);
    card.builtinTools = Stored(request.builtinTools);
    std::vector<std::string> skills;
    // A skill that doesn't exist is dropped with a warning, and the save goes on. For a new card
    // the uid is still empty during this test.
    for (const std::string& name : request.skills.value_or(std::vector<std::string>())) {
        if (agents_.places.HasSkill(name, caller.project, card.uid)) skills.push_back(name);
        else
            base::log::Warning("Agent {}: skill \"{}\" does not exist in project {}, dropped", card.name, name,
                               caller.project);
    }
    card.skills = Stored(skills);
    card.subAgents = Stored(request.subAgents);
    card.enableThinking = request.enableThinking.value_or(true);
    card.compactionEnabled = request.compactionEnabled.value_or(true);
    card.compactionMaxTokens = request.compactionMaxTokens;
    card.compactionReserveTokens = request.compactionReserveTokens;
    card.compactionKeepRecentTokens = request.compactionKeepRecentTokens;
    // Trimmed, so a parent of nothing but blanks counts as none.
    if (request.parentAgentUid) card.parentAgentUid = base::Trim(*request.parentAgentUid);
    // Comes last, so that it sees the card with all of its changes.
    agents_.cardTools.Check(card, caller.IsPerson(), &before);
}

void AgentCardApi::Register(Routes& routes) {
    routes.Get("/agent/list", Right::Read, [this](const Caller& caller, const AgentListRequest& request) {
        // Both calls come before the list is read, so that a first visit already shows the agents
        // they provide.
        agents_.cards.EnsureDefaultAgent(caller.user, caller.project, caller.lang);
        agents_.goalAgents.EnsureGoalAgents(caller.user, caller.project, caller.lang);
        const bool with_parts = request.includeSubAgents == "1" || request.includeSubAgents == "true";
        // With a workflow, its author's cards are listed and includeSubAgents has no effect.
        json::Array items = request.workflowId > 0
                                ? UsableIn(caller, request.workflowId)
                                : ListItems(agents_.cards.GetAgentList(caller.user, caller.project), with_parts);
        // Counted before the list is moved into the answer, after which `items` could be empty.
        const std::size_t total = items.size();
        return Ok(json::Object{{"list", std::move(items)}, {"total", total}});
    });

    // A person's cards are their own, also of one who may only read the project.
    routes.Post("/agent/create", {Right::Read, Body::JsonWithCause},
                [this](const Caller& caller, const http::Request& http, const AgentRequest& request) {
                    CheckMembers(caller, http, json::KeysOf<AgentRequest>(), json::KeysOf<AgentCard>());
                    if (base::Trim(request.name).empty()) base::ThrowInvalid("name is required");
                    // The owner is taken from the caller, never from the request.
                    AgentCard card{.userId = caller.user, .projectId = caller.project};
                    Fill(caller, request, card);
                    // The card is replaced by what CreateAgent returns, as the answer needs its
                    // uid.
                    card = agents_.cards.CreateAgent(std::move(card));
                    json::Object answer{{"uid", card.uid}};
                    // An agent also gets the version of what was stored, which it can use for its
                    // next save without reading the card first.
                    return Ok(caller.IsAgent() ? WithVersion(answer, ContentOf(card)) : answer);
                });

    // Both groups hold fixed paths such as /agent/settings and /agent/env. They must be added
    // before /agent/:agentUid, which would take "settings" for a uid.
    RegisterSettings(routes);
    RegisterSetup(routes);

    // The routes above come first where both fit.
    routes.Get("/agent/:agentUid", Right::Read, [this](const Caller& caller, const AgentId& request) {
        // The version is made from ContentOf, just as in the save below, while the answer shows
        // the whole view.
        const AgentCard card = Need(agents_, caller, request.agentUid);
        return Ok(WithVersion(ViewOf(card), ContentOf(card)));
    });

    routes.Put("/agent/:agentUid", {Right::Read, Body::JsonWithCause},
               [this](const Caller& caller, const http::Request& http, const AgentRequest& request,
                      const VersionedSave& save) {
                   CheckMembers(caller, http, json::KeysOf<AgentRequest>(), json::KeysOf<AgentCard>());
                   // Proves ownership and supplies the members that a request can't change, such
                   // as isDefault.
                   AgentCard card = Need(agents_, caller, request.agentUid);
                   Fill(caller, request, card);
                   // The new content comes from the filled card rather than the request, so it
                   // shows what will be stored, defaults included. The current content is read
                   // again when Replace asks for it, as the card may have changed or gone since
                   // the first read.
                   return Ok(save.Replace(
                       "agent/" + card.uid, ContentOf(card),
                       [&] { return ContentOf(Need(agents_, caller, request.agentUid)); },
                       [&] { agents_.cards.UpdateAgent(card); }));
               });

    routes.Delete("/agent/:agentUid", Right::Read, [this](const Caller& caller, const AgentId& request) {
        const AgentCard card = Need(agents_, caller, request.agentUid);
        // The default agent is the heir of deleted ones, so it has to stay.
        if (card.isDefault) base::ThrowInvalid("cannot delete default agent");
        // The heir is fetched before the deletion, which needs its uid.
        const AgentCard heir = agents_.cards.EnsureDefaultAgent(caller.user, caller.project, caller.lang);
        // The deletion may return several uids, and the folder of each is removed. This happens
        // after the cards are gone, so no remaining card of theirs points to a missing folder.
        for (const std::string& uid : agents_.cards.DeleteAgentByUid(card, heir.uid))
            agents_.places.RemoveAgentFolder(caller.project, uid);
        return Ok();
    });
}

void AgentCardApi::RegisterSettings(Routes& routes) {
    routes.Get("/agent/settings", Right::Read, [this](const Caller& caller, const AgentId& request) {
        return Ok(SettingsOf(NeedForSettings(agents_, caller, request.agentUid)));
    });

    routes.Put("/agent/settings", {Right::Read, Body::JsonWithCause},
               [this](const Caller& caller, const AgentToolsRequest& request) {
                   // Kept unchanged beside the edited copy, for the checks that compare the two.
                   const AgentCard before = NeedForSettings(agents_, caller, request.agentUid);
                   AgentCard card = before;
                   // The five members of this route are replaced together, so one that is left out
                   // is reset. Name, prompt, built-in tools and the rest of the card stay as they
                   // were.
                   card.mcpTools = StoredSelection(agents_, caller, request.mcpTools, before);
                   card.knowledges = Stored(request.knowledges);
                   // Only the form of the names is checked, not whether the skills exist. One bad
                   // name refuses the whole save, whereas Fill drops unknown skills and goes on.
                   for (const std::string& name : request.skills.value_or(std::vector<std::string>()))
                       if (!agents::IsSkillDirName(name))
                           base::ThrowInvalid("Invalid skill name", base::OnPages("skills.no_folder"));
                   card.skills = Stored(request.skills);
                   card.subAgents = Stored(request.subAgents);
                   card.workDir = request.workDir;
                   // The last step before the write, so a refusal leaves the stored card as it
                   // was.
                   agents_.cardTools.Check(card, caller.IsPerson(), &before);
                   agents_.cards.UpdateAgent(std::move(card));
                   return Ok();
               });
}

void AgentCardApi::RegisterSetup(Routes& routes) {
    routes.Get("/agent/env", Right::Read, [this](const Caller& caller) {
        const std::string space = agents_.places.ProjectSpaceDir(caller.project);
        json::Array runtimes = json::ToValue(agents_.runtimes.DetectScriptRuntimes()).as_array();
        // Added by hand after the detected runtimes, so the list is never empty.
        runtimes.push_back(json::ToValue(agents::ScriptRuntimeInfo{"javascript_vm", true, "ES5", ""}));
        json::Object environment{{"homeDir", agents_.places.ServerFolder().native()},
                                 {"fileStoragePath", space},
                                 {"codeSnippetPath", space + "/snippet"},
                                 {"runtimes", std::move(runtimes)}};
        // The system's details are optional. They are set after the call has succeeded, so when it
        // throws, the rest of the answer is still sent.
        try {
            const agents::SystemInfo system = agents::GetSystemInfo();
            environment["os"] = system.os;
            environment["architecture"] = system.architecture;
            environment["shell"] = system.shell;
        } catch (const base::Error&) {
            // Its keys are left out.
        }
        return Ok(environment);
    });

    routes.Get("/agent/bootstrap-status", Right::Read, [this](const Caller& caller) {
        const ai::ProjectLLMStatus status = ai_.llmSettings.CheckProjectLLMReady(caller.project);
        return Ok(json::Object{{"ready", status.ready},
                               {"hasCredential", status.ready},
                               {"hasModelSetting", status.hasModelSetting},
                               {"provider", status.provider},
                               {"model", status.model},
                               {"credMap", json::ToValue(ai_.llmSettings.GetAllLLMCredentialMasked(caller.project))}});
    });

    routes.Post("/agent/quick-setup", {Right::Write, Body::JsonWithCause},
                [this](const Caller& caller, const AgentQuickSetupRequest& request) {
                    if (request.product.empty()) base::ThrowInvalid("product is required");
                    // An empty key means that the stored one is kept. The credential is fetched
                    // only to see whether there is one: the lookup throws if not, and its result
                    // isn't used.
                    if (request.apiKey.empty()) try {
                            ai_.llmSettings.GetLLMCredential(caller.project, request.product);
                        } catch (const base::Error&) {
                            base::ThrowInvalid("apiKey is required for first-time setup");
                        }
                    // A key that was stored earlier isn't tested again. The test comes before the
                    // setup, so a refused key or model changes nothing.
                    if (request.check && !request.apiKey.empty()) CheckKey(ai_.completions, caller.project, request);
                    try {
                        ai_.llmSettings.QuickSetupLLM(caller.project, caller.user, request.product, request.apiKey,
                                                      request.model);
                    } catch (const base::Error& error) {
                        // Thrown again with the code for invalid parameters, keeping the message
                        // and the cause.
                        throw base::Error(base::codes::kInvalidParams, error.what(), error.Cause());
                    }
                    return Ok(json::Object{{"success", true}});
                });
}

}  // namespace api
