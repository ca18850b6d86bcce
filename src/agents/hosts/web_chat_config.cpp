#include "agents/hosts/web_chat_config.h"

#include "agents/cards/selections.h"
#include "agents/tools/platform/platform_tools.h"

namespace agents {
namespace {

constexpr std::int64_t kUsualMax = 128'000;
constexpr std::int64_t kUsualReserve = 25'600;
constexpr std::int64_t kUsualKept = 20'000;
constexpr std::int64_t kLeastMax = 1000;

CompactionSettings CompactionOf(const AgentCard& card) {
    CompactionSettings settings{.enabled = card.compactionEnabled,
                                .maxContextTokens = kUsualMax,
                                .reserveTokens = kUsualReserve,
                                .keepRecentTokens = kUsualKept};
    if (card.compactionKeepRecentTokens > 0) settings.keepRecentTokens = card.compactionKeepRecentTokens;
    if (card.compactionMaxTokens < kLeastMax) return settings;
    settings.maxContextTokens = card.compactionMaxTokens;
    const std::int64_t reserve = card.compactionReserveTokens;
    if (reserve > 0 && reserve < settings.maxContextTokens) settings.reserveTokens = reserve;
    // The usual reserve would leave a small window no room at all.
    else if (settings.maxContextTokens <= kUsualReserve) settings.reserveTokens = settings.maxContextTokens / 5;
    return settings;
}

}  // namespace

WebChatConfig BuildWebChatConfig(Asker asker, std::vector<std::string> images, const AgentCard& card,
                                 std::vector<std::string> sub_agents) {
    WebChatConfig config{std::move(asker)};
    config.compaction = CompactionOf(card);
    config.systemMessage = card.systemPrompt;
    config.workDir = card.workDir;
    config.enableThinking = card.enableThinking;
    config.images = std::move(images);
    const bool has_author = !config.node.byStranger || !card.isDefault;
    if (has_author) {
        MCPSelection selection = ParseMCPSelection(card.mcpTools);
        config.mcpTools = std::move(selection.tools);
        config.selectedExternalMCPs = std::move(selection.servers);
    }
    config.knowledges = ParseInt64Array(card.knowledges);
    config.builtInTools = ParseJSONStringArray(card.builtinTools);
    config.skills = ParseJSONStringArray(card.skills);
    if (!has_author)
        std::erase_if(config.skills, [](const std::string& skill) { return !PlatformToolsOf(skill).empty(); });
    config.subAgents = std::move(sub_agents);
    config.agentUid = card.uid;
    config.agentName = card.name;
    return config;
}

}  // namespace agents
