#pragma once

#include <string>
#include <vector>

#include "ai/history/chat_history.h"
#include "ai/models/message.h"
#include "engine/node.h"

namespace ai {
struct Bundle;
struct Request;
}  // namespace ai
namespace config {
class Catalogues;
}

namespace nodes {

// What a node remembers of its conversation with one person, as its settings say: the same ones for each kind of node.
class Memory {
public:
    // `language` is that of the run's user.
    Memory(ai::Bundle& ai, const config::Catalogues& catalogues, const engine::Settings& settings,
           ai::Conversation conversation, std::string language);

    // What was said before this run. A long conversation is summed up first, by this model.
    std::vector<ai::Message> Recall(const ai::Request& model);
    // Stores what is said in this run; the row needs a role, a content and the run's uid. Call it after `Recall`.
    void Add(ai::LLMChatHistory row) const;

    bool IsKept() const { return is_kept_; }  // or does each run stand alone?
    const std::string& Session() const { return session_; }
    const ai::Conversation& Conversation() const { return conversation_; }

private:
    std::vector<ai::LLMChatHistory> Read(const ai::Request& model) const;

    ai::Bundle& ai_;
    const config::Catalogues& catalogues_;
    const ai::Conversation conversation_;
    const std::string language_;
    const bool is_kept_;
    const bool sums_up_;
    const std::int64_t max_rows_;
    const std::int64_t minutes_;
    std::string session_;
};

}  // namespace nodes
