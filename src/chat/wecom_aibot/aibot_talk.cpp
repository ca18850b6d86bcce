/*
 * Shows a growing answer as one stream message. OnDraft keeps just the newest text and wakes the
 * thread that runs Show, which sends it at intervals; Finish takes the draft away and sends the
 * last version. Both senders lock sending_ before mutex_, and mutex_ is free while they send, so
 * new drafts needn't wait for the platform.
 */
#include "chat/wecom_aibot/aibot_talk.h"

#include "base/log/log.h"
#include "base/sleep.h"
#include "base/text/values.h"
#include "chat/wecom_aibot/wecom_aibots.h"

namespace chat {
namespace {

using namespace std::chrono_literals;

constexpr auto kUpdateInterval = 200ms;

}  // namespace

AiBotTalk::AiBotTalk(WecomAiBots& bots, Chat chat, std::string person, const ChatTexts& texts, std::stop_token stop)
    : AgentTalk(bots, std::move(chat), std::move(person), texts, std::move(stop)), bots_(bots) {}

void AiBotTalk::OnDraft(const std::string& text) {
    if (base::Trim(text).empty()) return;
    const std::lock_guard lock(mutex_);
    // The id stays the same until Finish takes the draft, so later texts go into the same message.
    if (draft_.streamId.empty()) draft_.streamId = GenerateReqID("stream");
    draft_.text = text;
    is_shown_ = false;
    changed_.notify_one();
    if (!showing_.joinable()) showing_ = std::jthread([this](const std::stop_token& stop) { Show(stop); });
}

bool AiBotTalk::HasBegun(const std::string& answer) {
    const std::lock_guard lock(mutex_);
    return !draft_.streamId.empty() || AgentTalk::HasBegun(answer);
}

void AiBotTalk::EndTurn() {
    AgentTalk::EndTurn();
    TryToFinish();
}

void AiBotTalk::Show(const std::stop_token& stop) {
    while (true) {
        {
            const std::lock_guard turn(sending_);
            std::unique_lock lock(mutex_);
            if (!is_shown_) {
                const Draft draft = draft_;
                // Set before sending: a draft that comes meanwhile sets it back to false and is
                // shown in the next round.
                is_shown_ = true;
                lock.unlock();
                try {
                    const std::string text = bots_.PiecesOf(draft.text).front();
                    // After this return the thread stays joinable, so OnDraft starts no second one
                    // and the text waits for Finish.
                    if (!bots_.ReplyStream(chat_, draft.streamId, text, false, stop_)) return;
                } catch (const base::Error& error) {
                    base::log::Debug("[wecom-aibot] a draft can't be shown: {}", error.what());
                }
            }
        }
        base::Sleep(kUpdateInterval, stop);
        std::unique_lock lock(mutex_);
        if (!changed_.wait(lock, stop, [this] { return !is_shown_; })) return;
    }
}

void AiBotTalk::Finish(const std::string& text) {
    // Waits for an update under way, so that none can follow the final text.
    const std::lock_guard turn(sending_);
    Draft draft;
    {
        const std::lock_guard lock(mutex_);
        draft = std::exchange(draft_, {});
        is_shown_ = true;
    }
    const std::vector<std::string> pieces = bots_.PiecesOf(base::Trim(text).empty() ? draft.text : text);
    if (draft.streamId.empty()) draft.streamId = GenerateReqID("stream");
    // With three pieces, the first ends the stream and the others follow as messages; if the
    // stream is refused, the first becomes a message, too.
    for (const std::string& piece : pieces)
        if (&piece != &pieces.front() || !bots_.ReplyStream(chat_, draft.streamId, piece, true, stop_))
            bots_.Say(chat_, "", piece, stop_);
    if (base::Trim(text).empty() && !draft.text.empty()) step_text_ = draft.text;
}

void AiBotTalk::TryToFinish() try { Finish(""); } catch (const base::Error& error) {
    base::log::Error("[wecom-aibot] an agent can't talk to its chat: {}", error.what());
}

}  // namespace chat
