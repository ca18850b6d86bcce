#pragma once

#include <functional>
#include <mutex>
#include <stop_token>
#include <string>

#include "agents/hosts/bot_chat.h"
#include "chat/bots/bot.h"

namespace chat {

class ChatTexts;
class Platform;

// How an agent talks to a chat: each thing that it says is a message of its own.
class AgentTalk : public agents::BotChat {
public:
    AgentTalk(Platform& platform, Chat chat, std::string person, const ChatTexts& texts, std::stop_token stop)
        : platform_(platform),
          chat_(std::move(chat)),
          stop_(std::move(stop)),
          person_(std::move(person)),
          texts_(texts) {}

    std::string ChatId() const override { return person_; }
    std::string Bot() const override;
    void OnStepMarkdown(const std::string& text, const std::string& tool) override;
    void EndTurn() override;
    void OnToolResult(const std::string& title, const std::string& result, const std::string& error) override;
    void SendFile(const base::NamedFile& file) override;
    bool HasBegun(const std::string& answer) override { return HasJustSaid(answer); }
    // Says nothing that the agent has just said while it worked.
    std::optional<Unsent> Answer(const std::string& text, bool is_repeated,
                                 const std::function<void(const std::string&)>& on_rest) override;

protected:
    // Throws Error when the platform doesn't take it.
    virtual void Say(const std::string& markdown);
    // False when it isn't said, which is logged: it must not end the agent's work.
    bool TryToSay(const std::string& markdown);

    Platform& platform_;
    const Chat chat_;
    const std::stop_token stop_;
    std::string step_text_;  // what the agent has said last beside a call of a tool

private:
    bool HasJustSaid(const std::string& text) const;

    const std::string person_;
    const ChatTexts& texts_;
    std::mutex step_;             // held while it is said, so that results come after it
    bool has_said_step_ = false;  // in this turn
};

}  // namespace chat
