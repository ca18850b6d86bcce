#include "api/agents/card_exchange.h"

#include <fmt/format.h>

#include "agents/cards/agent_cards.h"
#include "agents/cards/agent_export.h"
#include "agents/cards/agent_import.h"
#include "api/frame/routes.h"
#include "base/text/values.h"

namespace api {
namespace {

struct ExportRequest {
    std::string agentUid;
};
BOOST_DESCRIBE_STRUCT(ExportRequest, (), (agentUid))

}  // namespace

void AgentExchangeApi::Register(Routes& routes) {
    routes.Get("/agent/export", Right::Read, [this](const Caller& caller, const ExportRequest& request) {
        const std::string uid(base::Trim(request.agentUid));
        if (uid.empty()) base::ThrowInvalid("agentUid is required");
        const auto card = agents_.cards.GetAgentByUid(uid);
        if (!card) base::ThrowInvalid("agent not found");
        if (card->userId != caller.user || card->projectId != caller.project) base::ThrowInvalid("permission denied");
        if (!card->parentAgentUid.empty())
            base::ThrowInvalid("an embedded sub-agent must be exported together with its parent agent");
        return Ok(agents::ExportAgent(agents_.cards, agents_.places, *card));
    });

    // A person's cards are their own, also of one who may only read the project.
    routes.Post("/agent/import", {Right::Read, Body::JsonWithCause},
                [this](const Caller& caller, const agents::AgentDocument& document) {
                    if (document.version != agents::AgentDocument::kVersion)
                        base::ThrowInvalid(fmt::format("unsupported import version {}; expected {}", document.version,
                                                       agents::AgentDocument::kVersion));
                    if (document.agents.empty()) base::ThrowInvalid("agents is required");
                    return Ok(agents::AgentImport(agents_.cards, agents_.cardTools, caller.user, caller.project,
                                                  caller.IsPerson())
                                  .Import(document.agents));
                });
}

}  // namespace api
