#include "chat/bots/agent_talk.h"

#include <fmt/format.h>

#include "agents/loop/stream_sanitizer.h"
#include "base/log/log.h"
#include "base/text/values.h"
#include "chat/bots/chat_texts.h"
#include "chat/bots/long_texts.h"
#include "chat/bots/platform.h"
#include "runs/live/run.h"

namespace chat {

std::unique_ptr<agents::BotChat> Platform::Talk(const ChatMessage& message, const runs::Run&) {
    return std::make_unique<AgentTalk>(*this, message.chat, message.sender, texts_);
}

std::string AgentTalk::Bot() const { return std::string(platform_.key); }

void AgentTalk::Say(const std::string& markdown) {
    if (markdown.empty()) return;
    try {
        platform_.Say(chat_, "===== agent =====", markdown);
    } catch (const base::Error& error) {
        base::log::Error("[{}] an agent can't talk to its chat: {}", platform_.key, error.what());
    }
}

// Each tool of a turn reports the same text.
void AgentTalk::OnStepMarkdown(const std::string& text, const std::string&) {
    const std::lock_guard lock(step_);
    if (std::exchange(has_said_step_, true)) return;
    step_text_ = agents::VisibleText(text);
    Say(step_text_);
}

void AgentTalk::Answer(const std::string& text) { Say(base::Trim(text) == base::Trim(step_text_) ? "" : text); }

void AgentTalk::EndTurn() {
    const std::lock_guard lock(step_);
    has_said_step_ = false;
}

void AgentTalk::OnToolResult(const std::string& title, const std::string& result, const std::string& error) {
    // A command can print megabytes. People only see from this what the agent does.
    if (error.empty())
        Say(Truncated(fmt::format("✅【{}】{}\n{}", title, texts_("tool_executed_successfully"), result)));
    else
        Say(Truncated(fmt::format("⚠️【{}】{}\n{}: {}\n", title, texts_("tool_execution_failed"),
                                  texts_("error_message"), error)));
}

void AgentTalk::SendFile(const base::NamedFile& file) { platform_.SendFile(chat_, file); }

}  // namespace chat
