#pragma once

#include <optional>
#include <string>
#include <vector>

#include "ai/history/memory_compression.h"
#include "ai/history/memory_settings.h"
#include "ai/models/message.h"
#include "engine/node.h"

namespace accounts {
class Languages;
}
namespace agents {
class BotChats;
}
namespace ai {
struct Bundle;
}
namespace config {
class Catalogues;
}

namespace nodes {

// What the log of a row names that holds a tool's result.
struct UsedTool {
    std::string tool;
    std::string arguments;
};
BOOST_DESCRIBE_STRUCT(UsedTool, (), (tool, arguments))

// What a node remembers of its conversation with one person, as its settings say: the same ones for each kind of node.
class Memory {
public:
    struct Services {
        ai::Bundle& ai;
        accounts::Languages& languages;
        const config::Catalogues& catalogues;
        agents::BotChats* chats;  // null: there are no chat platforms
    };
    // Where a chat has started the run, the conversation belongs to the person there; otherwise `user` and `place` name
    // it.
    Memory(const Services& services, const runs::Run& run, const std::string& node, const engine::Settings& settings,
           std::string user, std::string place);

    // What was said before this run, and the question behind it. A long conversation is summed up first, if the
    // settings say so and it doesn't fit the window beside the question and `reserved` tokens; else it may be longer
    // than a model can read.
    std::vector<ai::Message> Recall(const ai::Summarizer& summarizer, ai::Message question, std::int64_t reserved);
    // In place of `Recall`, for a further step.
    void GoOn(std::string session) { session_ = std::move(session); }
    // Stores what is said in this run; the row needs a role and a content. Call it after `Recall` or `GoOn`.
    std::int64_t Add(ai::LLMChatHistory row) const;
    // The same for a question that ends the run. The next one recalls it, whatever else is remembered.
    std::int64_t Ask(std::string question) const;
    // For one that hasn't reached the person, by what Ask has returned.
    void Withdraw(std::int64_t question) const;

    // Or does each run stand alone? Even then, a model reads what its tools have done for who got no answer.
    bool IsKept() const { return settings_.isKept; }
    // Where an empty question is the voice note or the sticker of somebody, it asks no model: gives what the node says
    // in place of an answer.
    std::optional<std::string> AnswerToNoWords() const;
    // Whether the answer to a question would reach the node, and together with it.
    bool MayAsk() const { return may_ask_; }
    const std::string& Session() const { return session_; }

private:
    std::vector<ai::LLMChatHistory> Stored() const;
    // What a model would read of it before this question.
    std::vector<ai::LLMChatHistory> Read(const std::string& question);

    const Services services_;
    const runs::Run& run_;
    const std::string execution_uid_;
    const std::string language_;
    const ai::MemorySettings settings_;
    ai::Conversation conversation_;
    bool may_ask_;
    std::string session_;
};

}  // namespace nodes
