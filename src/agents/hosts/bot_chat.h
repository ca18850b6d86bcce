#pragma once

#include <chrono>
#include <functional>
#include <memory>
#include <optional>
#include <stop_token>
#include <string>
#include <vector>

#include "agents/loop/tool_context.h"

namespace runs {
class Run;
}

namespace agents {

// A person's chat with a bot, which has started a workflow. The agents in that workflow talk there while they work.
class BotChat : public EventSink {
public:
    virtual std::string ChatId() const = 0;  // of the person
    virtual std::string Bot() const = 0;     // the platform
    // What the model is saying, whole as far as it has come. For chats that can show how a message grows.
    virtual void OnDraft(const std::string& /*text*/) {}
    // The tools that the model has called are done, and it will speak anew.
    virtual void EndTurn() {}
    virtual void SendFile(const base::NamedFile& file) = 0;
    struct Unsent {
        std::string text;
        std::string reason;
        // Set if people have probably got its first message: it goes out once more then, with `is_repeated`.
        std::chrono::milliseconds pause{0};
    };
    // What the agent says at the end. Returns what the chat can't take now, but may take later. Throws Error for what
    // it never takes. A long answer goes out in pieces: between them, `on_rest` gets what is left.
    virtual std::optional<Unsent> Answer(const std::string& text, bool is_repeated,
                                         const std::function<void(const std::string&)>& on_rest) = 0;
    // Whether people can read it already, at least in part.
    virtual bool HasBegun(const std::string& /*answer*/) { return false; }
};

// To whom belongs what is said in a run.
struct ConversationKey {
    std::string person;  // who has written, with the group if he did so in one
    std::string platform;
    bool isDirect = true;  // false: a workflow that the person has started has called this one
};

// The chat platforms plug themselves in here.
class BotChats {
public:
    virtual ~BotChats() = default;
    // Null when no chat has started the run, or agents don't talk there. `stop` cuts off what the agent is saying.
    virtual std::unique_ptr<BotChat> Of(const runs::Run& run, const std::stop_token& stop) = 0;
    // Whatever a node remembers, it keeps under this key. Nothing when no chat has started the run.
    virtual std::optional<ConversationKey> ConversationOf(const runs::Run& run) = 0;
    // No model is asked about a message without any words, such as a voice note or a sticker: gives what stands in
    // place of its answer, which is "" where the sender hears otherwise what he needs to know. Nothing for others.
    virtual std::optional<std::string> AnswerToNoWords(const runs::Run& /*run*/) { return std::nullopt; }
    // Whether a model has yet to answer what the same person has asked before.
    virtual bool HasModelBefore(const runs::Run& /*run*/) const { return false; }
    // The paths of what people have sent with the message, also for a workflow that the chat's own one calls.
    virtual std::vector<std::string> FilesOf(const runs::Run& /*run*/) { return {}; }
};

}  // namespace agents
