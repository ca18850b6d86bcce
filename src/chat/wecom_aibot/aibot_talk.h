#pragma once

#include <condition_variable>
#include <mutex>
#include <stop_token>
#include <string>
#include <thread>

#include "chat/bots/agent_talk.h"

namespace chat {

class WecomAiBots;

// How an agent talks on WeCom: what its model is saying is one message that grows.
class AiBotTalk final : public AgentTalk {
public:
    AiBotTalk(WecomAiBots& bots, Chat chat, std::string person, const ChatTexts& texts, std::stop_token stop);
    // After a stopped run, what people have read so far stays.
    ~AiBotTalk() override { TryToFinish(); }

    void OnDraft(const std::string& text) override;
    bool HasBegun(const std::string& answer) override;
    void EndTurn() override;

protected:
    void Say(const std::string& markdown) override { Finish(markdown); }

private:
    struct Draft {
        std::string streamId;  // "": there is none
        std::string text;
    };
    void Show(const std::stop_token& stop);
    // Ends the draft with this text, or as it stands. Without a draft, the text is a message of its own.
    void Finish(const std::string& text);
    void TryToFinish();

    WecomAiBots& bots_;
    std::mutex sending_;  // held while something is sent, so that the chat shows things in their order
    std::mutex mutex_;    // guards what follows
    std::condition_variable_any changed_;
    Draft draft_;
    bool is_shown_ = true;
    std::jthread showing_;  // from the first draft on, while the platform takes them
};

}  // namespace chat
