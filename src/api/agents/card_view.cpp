/*
 * Turns a stored card, whose lists are JSON texts, into the object that is sent out. Text that
 * can't be read never fails the view: it becomes null, or the fallback that the caller of
 * ReadStored chose.
 */
#include "api/agents/card_view.h"

namespace api {
namespace {

template <class T>
json::Value ListIn(const std::string& text) {
    try {
        // The optional lets a stored "null" through as null, while "[]" stays an empty list. A
        // list with an element of the wrong type becomes null as a whole.
        return json::ToValue(json::To<std::optional<std::vector<T>>>(json::Parse(text)));
    } catch (const base::Error&) {
        return nullptr;
    }
}

}  // namespace

// Checks the syntax alone: valid JSON of an unexpected kind is returned as it is.
json::Value ReadStored(const std::string& text, json::Value otherwise) {
    try {
        return json::Parse(text);
    } catch (const base::Error&) {
        return otherwise;
    }
}

// These keys are also read back into an AgentRequest and picked by name for the settings, so
// renaming one changes more than the view.
json::Object ViewOf(const agents::AgentCard& card) {
    return {{"uid", card.uid},
            {"name", card.name},
            {"description", card.description},
            {"systemPrompt", card.systemPrompt},
            {"workDir", card.workDir},
            {"avatar", card.avatar},
            {"mcpTools", ReadStored(card.mcpTools, json::Array())},
            {"knowledges", ListIn<std::int64_t>(card.knowledges)},
            {"builtinTools", ListIn<std::string>(card.builtinTools)},
            {"skills", ListIn<std::string>(card.skills)},
            {"subAgents", ListIn<std::string>(card.subAgents)},
            {"enableThinking", card.enableThinking},
            {"compactionEnabled", card.compactionEnabled},
            {"compactionMaxTokens", card.compactionMaxTokens},
            {"compactionReserveTokens", card.compactionReserveTokens},
            {"compactionKeepRecentTokens", card.compactionKeepRecentTokens},
            {"isDefault", card.isDefault},
            {"parentAgentUid", card.parentAgentUid},
            {"sortOrder", card.sortOrder},
            {"createAt", json::ToValue(card.createAt)},
            {"updateAt", json::ToValue(card.updateAt)}};
}

}  // namespace api
