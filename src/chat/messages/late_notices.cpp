/*
 * Says a notice at once or, if the platform can't take it yet, stores it in the project's
 * database. `Tell` tries first and falls back on `Add`; `delivery_` later has `Prepare` turn a
 * stored row into something to send.
 */
#include "chat/messages/late_notices.h"

#include "chat/bots/bots.h"

namespace chat {

using namespace std::chrono_literals;

// `receiver` and `column` name the same field, once as a member and once in the table, and must be
// changed together. `prepare` holds `this`, so the object must stay where it is.
LateNotices::LateNotices(storage::Databases& databases, Bots& bots, state::Membership& membership)
    : databases_(databases),
      bots_(bots),
      delivery_(databases, membership,
                {.name = "notice",
                 .receiver = &LateNotice::credId,
                 .column = "cred_id",
                 .maxAge = 1h,  // whoever has waited for longer has asked again, or somebody else
                 .backoff = {4s, 1min},
                 .platform = [](const LateNotice& notice) { return notice.triggerApp; },
                 .prepare = [this](const LateNotice& notice) { return Prepare(notice); }}) {}

void LateNotices::Tell(Platform& platform, const ChatMessage& message, const std::string& text) {
    try {
        platform.Say(message.chat, "", text, {});
    } catch (const base::Error& error) {
        // Waiting would not help here, so nothing is stored and the caller gets the error.
        if (IsFinal(error)) throw;
        base::log::Warning("[{}] a notice must wait: {}", platform.key, error.what());
        Add(platform, message, text, RepeatTimeAfter(error));
    }
}

void LateNotices::Add(const Platform& platform, const ChatMessage& message, const std::string& text, base::Time at) {
    const Bot& bot = message.chat.bot;
    databases_.OfProject(bot.project).Write([&](storage::Connection& connection) {
        // The row holds the message and the bot's id, not the chat or the credentials: `Prepare`
        // looks the bot up when it sends.
        LateNotice notice{.project = bot.project,
                          .triggerApp = std::string(platform.trigger),
                          .credId = bot.credentialId,
                          .triggerData = message.data,
                          .text = text,
                          .repeatAt = at};
        connection.Insert(notice);
    });
}

Delivery<LateNotice>::Sending LateNotices::Prepare(const LateNotice& notice) {
    Platform* const platform = bots_.OfTrigger(notice.triggerApp);
    const auto bot = platform ? bots_.Find(*platform, notice.project, notice.credId) : std::nullopt;
    // The platform or the bot is not found, so there is nothing to send with.
    if (!bot) return {};
    const auto message = platform->Read(*bot, json::To<json::Object>(json::Parse(notice.triggerData)));
    // Chat and text are copied, since `message` is gone once this returns.
    return [platform, chat = message.chat, text = notice.text](const std::stop_token& stop) {
        platform->Say(chat, "", text, stop);
    };
}

}  // namespace chat
