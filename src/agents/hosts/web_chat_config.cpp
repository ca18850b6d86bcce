/*
 * Turns an agent card and its asker into the settings of one run, parsing the card's stored lists
 * and narrowing them when a stranger talks to a default card.
 */
#include "agents/hosts/web_chat_config.h"

#include "agents/cards/selections.h"
#include "agents/tools/platform/platform_tools.h"

namespace agents {
namespace {

// A card that names fewer tokens leaves the window to us.
constexpr std::int64_t kMinWindow = 1000;

CompactionSettings CompactionOf(const AgentCard& card) {
    CompactionSettings settings{.enabled = card.compactionEnabled};
    if (card.compactionKeepRecentTokens > 0) settings.keepRecentTokens = card.compactionKeepRecentTokens;
    // A maximum of 800 returns here with the default window, though keepRecentTokens is already
    // set. With 8000, a reserve of 2000 is taken, while one of 8000 is not below the size and
    // leaves the default.
    if (card.compactionMaxTokens < kMinWindow) return settings;
    settings.window.size = card.compactionMaxTokens;
    if (card.compactionReserveTokens < settings.window.size) settings.window.reserve = card.compactionReserveTokens;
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
    // Asks `config.node`, as `asker` has been moved from. False only for a stranger with a default
    // card; the lists set below then stay empty.
    const bool has_author = !config.node.byStranger || !card.isDefault;
    if (has_author) {
        MCPSelection selection = ParseMCPSelection(card.mcpTools);
        config.mcpTools = std::move(selection.tools);
        config.selectedExternalMCPs = std::move(selection.servers);
        config.knowledges = ParseInt64Array(card.knowledges);
        config.subAgents = std::move(sub_agents);
    }
    config.builtInTools = ParseJSONStringArray(card.builtinTools);
    // Without an author, skills that bring platform tools are removed again; the others and the
    // built-in tools stay.
    config.skills = ParseJSONStringArray(card.skills);
    if (!has_author)
        std::erase_if(config.skills, [](const std::string& skill) { return !PlatformToolsOf(skill).empty(); });
    config.agentUid = card.uid;
    config.agentName = card.name;
    return config;
}

}  // namespace agents
