/*
 * Serves the export of an agent as a document and the import of such a document. Both work with
 * the caller's project, through the Choices that ChoicesOf builds: an export first proves that the
 * card is the caller's and stands on its own, and an import checks the document's version before
 * it reads its agents.
 */
#include "api/agents/card_exchange.h"

#include <fmt/format.h>

#include "agents/cards/agent_cards.h"
#include "agents/cards/agent_export.h"
#include "agents/cards/agent_import.h"
#include "agents/cards/exported_choices.h"
#include "api/frame/routes.h"
#include "base/text/values.h"

namespace api {
namespace {

struct ExportRequest {
    std::string agentUid;
};
BOOST_DESCRIBE_STRUCT(ExportRequest, (), (agentUid))

agents::Choices ChoicesOf(const agents::Bundle& agents, const Caller& caller) {
    return {agents.cardTools, agents.externalMcpFiles, caller.project};
}

}  // namespace

void AgentExchangeApi::Register(Routes& routes) {
    routes.Get("/agent/export", Right::Read, [this](const Caller& caller, const ExportRequest& request) {
        const std::string uid(base::Trim(request.agentUid));
        if (uid.empty()) base::ThrowInvalid("agentUid is required");
        // This lookup goes by uid alone and may find anybody's card, so user and project are
        // compared below.
        const auto card = agents_.cards.GetAgentByUid(uid);
        if (!card) base::ThrowInvalid("agent not found", base::OnPages("error.not_exist"));
        if (card->userId != caller.user || card->projectId != caller.project) base::ThrowInvalid("permission denied");
        // A parent's uid marks a card that is part of another one.
        if (!card->parentAgentUid.empty())
            base::ThrowInvalid("an embedded sub-agent must be exported together with its parent agent");
        return Ok(agents::ExportAgent(agents_.cards, ChoicesOf(agents_, caller), *card));
    });

    // A person's cards are their own, also of one who may only read the project.
    routes.Post(
        "/agent/import", {Right::Read, Body::JsonWithCause},
        [this](const Caller& caller, const agents::AgentDocument& document) {
            // Only an exact match is accepted, so documents of an earlier or later version are
            // refused alike, before anything is created.
            if (document.version != agents::AgentDocument::kVersion)
                base::ThrowInvalid(fmt::format("unsupported import version {}; expected {}", document.version,
                                               agents::AgentDocument::kVersion));
            if (document.agents.empty()) base::ThrowInvalid("agents is required");
            return Ok(agents::AgentImport(agents_.cards, ChoicesOf(agents_, caller), caller.user, caller.IsPerson())
                          .Import(document.agents));
        });
}

}  // namespace api
