/*
 * Leads from a run back to the chat and the person behind it. OriginOf goes from the trigger to
 * the platform, from the start node's credential to the bot, and lets the platform read the stored
 * message again. Of builds on it to let agents talk there; ConversationOf also follows repeated
 * and calling runs when the run has no message of its own.
 */
#include "chat/bots/run_chats.h"

#include "base/log/log.h"
#include "chat/bots/bots.h"
#include "chat/official_accounts/official_account_message.h"
#include "engine/node.h"
#include "runs/live/runs.h"
#include "workflows/document/live_start.h"

namespace chat {

std::optional<RunChats::Origin> RunChats::OriginOf(const runs::Run& run) const {
    const runs::Execution& record = run.Record();
    Platform* const platform = bots_.OfTrigger(record.triggerApp);
    if (!platform) return std::nullopt;
    const workflows::AppData* const start = workflows::LiveStart(run.Definition().Document(), record.triggerApp);
    if (!start) return std::nullopt;
    const engine::Settings settings(start->parameters);
    const auto bot = bots_.Find(*platform, record.project, settings.Integer("cred"));
    if (!bot) return std::nullopt;
    try {
        // A test has its message in the start node's parameters, any other run in its record.
        const json::Value data = json::Parse(run.IsTest() ? settings.Text("debug_data") : record.triggerData);
        if (!data.is_object()) return std::nullopt;
        return Origin{*platform, platform->Read(*bot, data.get_object())};
    } catch (const base::Error& error) {
        base::log::Debug("no message has started {}: {}", run.Uid(), error.what());
        return std::nullopt;
    }
}

std::unique_ptr<agents::BotChat> RunChats::Of(const runs::Run& run) {
    const std::optional<Origin> origin = OriginOf(run);
    return origin && origin->platform.HasCommands() ? origin->platform.Talk(origin->message, run) : nullptr;
}

std::optional<agents::ConversationKey> RunChats::ConversationOf(const runs::Run& run) {
    if (const auto origin = OriginOf(run))
        return agents::ConversationKey{chat::ConversationOf(origin->message), std::string(origin->platform.key)};
    const std::string& project = run.Record().project;
    // A repeated run belongs to the conversation of the first one. If that can't be loaded, the
    // search goes on below.
    if (const std::string& first = run.Record().firstUid; !first.empty())
        if (const runs::RunPtr repeated = runs_.Load(project, first)) return ConversationOf(*repeated);
    if (run.link) {
        const runs::RunPtr caller = runs_.Load(project, run.link->pUid);
        // Without it nobody knows who has written: better to forget what he says than to tell it to somebody else.
        if (!caller) return agents::ConversationKey{.person = run.link->pUid, .isDirect = false};
        auto key = ConversationOf(*caller);
        // When a message starts A, A calls B and B calls C, then C gets the key of A's
        // conversation, but no longer as a direct one.
        if (key) key->isDirect = false;
        return key;
    }
    // Official accounts start workflows of any kind, with nothing but the text.
    const auto message = databases_.OfProject(project).Read([&](storage::Connection& connection) {
        return connection.Find<WeiXinOfficialAccountMsg>("where execution_uid=?", run.Uid());
    });
    if (!message) return std::nullopt;
    return agents::ConversationKey{message->fromUserName, "weixin-official-account"};
}

}  // namespace chat
