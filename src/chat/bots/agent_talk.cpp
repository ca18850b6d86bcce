/*
 * Carries what an agent says, its tool results and its files to one chat of a platform. Remarks
 * made during the work go through TryToSay, which logs failures so that the agent can go on. The
 * final answer goes through Answer, which reports what is left unsent so that it can be tried
 * later. The two are linked by `step_text_`: an answer that repeats the last remark isn't sent
 * twice. EndTurn has to be called between turns, or later remarks are dropped.
 */
#include "chat/bots/agent_talk.h"

#include <fmt/format.h>

#include "agents/loop/stream_sanitizer.h"
#include "base/log/log.h"
#include "base/text/values.h"
#include "chat/bots/chat_texts.h"
#include "chat/bots/platform.h"
#include "chat/platforms/post.h"

namespace chat {

std::unique_ptr<agents::BotChat> Platform::Talk(const ChatMessage& message, const std::stop_token& stop) {
    return std::make_unique<AgentTalk>(*this, message.chat, message.sender, texts_, stop);
}

std::string AgentTalk::Bot() const { return std::string(platform_.key); }

void AgentTalk::Say(const std::string& markdown) {
    if (!markdown.empty()) platform_.Say(chat_, "", markdown, stop_);
}

bool AgentTalk::TryToSay(const std::string& markdown) try {
    const std::vector<std::string> pieces = platform_.PiecesOf(markdown);
    if (pieces.empty()) Say(markdown);
    // The inner try lets the pieces after an unconfirmed one still go out. Any other error ends
    // the loop and leaves the rest unsaid.
    for (const std::string& piece : pieces) try {
            Say(piece);
        } catch (const Unconfirmed& error) {
            base::log::Warning("[{}] a message of an agent counts as delivered: {}", platform_.key, error.what());
        }
    return true;
} catch (const base::Error& error) {
    base::log::Error("[{}] an agent can't talk to its chat: {}", platform_.key, error.what());
    return false;
}

// Before any remark `step_text_` is empty, so a blank answer counts as said and nothing is sent.
bool AgentTalk::HasJustSaid(const std::string& text) const { return base::Trim(text) == base::Trim(step_text_); }

// Each tool of a turn reports the same text.
void AgentTalk::OnStepMarkdown(const std::string& text, const std::string&) {
    const std::lock_guard lock(step_);
    // The first tool of the turn finds false and goes on; the others return here until EndTurn
    // resets the flag.
    if (std::exchange(has_said_step_, true)) return;
    const std::string visible = agents::VisibleText(text);
    // Emptied when sending failed, or Answer would skip a text that nobody has seen.
    step_text_ = TryToSay(visible) ? visible : "";
}

std::optional<AgentTalk::Unsent> AgentTalk::Answer(const std::string& text, bool is_repeated,
                                                   const std::function<void(const std::string&)>& on_rest) {
    if (HasJustSaid(text)) return std::nullopt;
    // Starts as the whole text and shrinks to the rest that SendPieces last reported, so pieces
    // already delivered aren't handed back.
    std::string left = text;
    try {
        SendPieces(
            platform_.PiecesOf(text),
            [&](const std::string& piece) {
                // Just the first piece is sent as a repeat: the exchange clears the flag for those
                // after it.
                if (std::exchange(is_repeated, false)) SendAgain([&] { Say(piece); });
                else Say(piece);
            },
            [&](const std::string& rest) {
                left = rest;
                on_rest(rest);
            });
        return std::nullopt;
    } catch (const base::Error& error) {
        // During a stop even a final error gives back the unsent text, since the stop itself may
        // be behind the failure.
        if (IsFinal(error) && !stop_.stop_requested()) throw;
        // An unconfirmed piece may have arrived, so it waits for kPause before the next try; other
        // failures ask for no pause.
        return Unsent{left, error.what(), IsUnconfirmed(error) ? Unconfirmed::kPause : std::chrono::minutes(0)};
    }
}

// `step_text_` is kept, because the answer is compared with what was said in an earlier turn.
void AgentTalk::EndTurn() {
    const std::lock_guard lock(step_);
    has_said_step_ = false;
}

void AgentTalk::OnToolResult(const std::string& title, const std::string& result, const std::string& error) {
    // A command can print megabytes. People only see from this what the agent does.
    if (error.empty())
        TryToSay(Truncated(fmt::format("✅【{}】{}\n{}", title, texts_("tool_executed_successfully"), result)));
    else
        TryToSay(Truncated(fmt::format("⚠️【{}】{}\n{}: {}\n", title, texts_("tool_execution_failed"),
                                       texts_("error_message"), error)));
}

// The agent would send it again and again.
void AgentTalk::SendFile(const base::NamedFile& file) try {
    platform_.SendFile(chat_, file);
} catch (const Unconfirmed& error) {
    // Other errors pass on to the caller.
    base::log::Warning("[{}] a file of an agent counts as delivered: {}", platform_.key, error.what());
}

}  // namespace chat
