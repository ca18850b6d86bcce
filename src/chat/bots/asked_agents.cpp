#include "chat/bots/asked_agents.h"

#include <algorithm>

#include "ai/history/chat_history.h"
#include "runs/runs.h"
#include "workflows/definitions.h"
#include "workflows/workflows.h"

namespace chat {
namespace {

using namespace std::chrono_literals;

// So long an agent may think before its person may go on without it.
constexpr auto kMaxThinking = 60s;

}  // namespace

bool AskedAgents::AreIn(const workflows::Workflow& workflow) {
    const auto definition = definitions_.Get(std::string(workflows::kByDigest) + workflow.md5);
    return std::ranges::any_of(definition->Nodes(), [](const auto& node) { return node.type->pool == "agents"; });
}

bool AskedAgents::AreThinking(const std::string& project, const std::string& run, base::Time asked) {
    const auto found = runs_.Reader().GetExecutionById(project, run);
    if (!found || runs::IsFinal(runs::ToStatus(found->execution.status))) return false;
    const ai::LLMChatHistory said = history_.GetLatestLLMChatHistoryByExecutionUid(project, run);
    const base::Time since = said.id > 0 ? said.createAt : asked;
    return (said.id == 0 || said.role == "user") && base::Now() - since < kMaxThinking;
}

}  // namespace chat
