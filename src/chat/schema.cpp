/*
 * Says how the chat's records lie in the database. Each record type has a Table() that gives its
 * table's name, the lengths of its bounded text columns and its indexes, and Tables() gathers
 * these types for the storage layer. Unique indexes do more than speed up a search: code elsewhere
 * counts on the second of two equal rows being refused.
 */
#include "chat/schema.h"

#include "chat/alerts/alert_setting.h"
#include "chat/alerts/pending_alert.h"
#include "chat/commands/chat_bot.h"
#include "chat/messages/awaited_replies.h"
#include "chat/messages/late_notices.h"
#include "chat/messages/message_log.h"
#include "chat/official_accounts/official_account_message.h"
#include "chat/telegram/inline_buttons.h"
#include "chat/telegram/telegram_position.h"
#include "chat/wecom_kefu/kefu_account.h"

namespace chat {

// The unique index leaves a project at most one row of settings, so a second insert for the same
// project fails.
storage::Layout AlertSetting::Table() {
    return {.table = "alert_setting",
            .lengths = {{"project", 255},
                        {"wecom_webhook", 1024},
                        {"dingtalk_webhook", 1024},
                        {"dingtalk_secret", 512},
                        {"feishu_webhook", 1024},
                        {"telegram_bot_token", 512},
                        {"telegram_chat_id", 256}},
            .indexes = {storage::Unique("alert_setting_uniq", {"project"})}};
}

// The index isn't unique, so several alerts of a project can wait for one channel. With the
// project in front, it also serves a search by project alone.
storage::Layout PendingAlert::Table() {
    return {.table = "pending_alert",
            .lengths = {{"project", 255}, {"title", 1024}},
            .indexes = {{"pending_alert_line", {"project", "channel"}}}};
}

storage::Layout LateNotice::Table() {
    return {.table = "late_notice", .lengths = {{"project", 255}, {"trigger_app", 100}}};
}

// `chatbot_account` isn't unique, so more than one row may name the same account of a platform.
// Code that looks a bot up by it has to expect several.
storage::Layout ChatBot::Table() {
    return {.table = "chatbot",
            .lengths = {{"project", 100},
                        {"bot", 32},
                        {"bot_id", 255},
                        {"name", 200},
                        {"avatar", 1024},
                        {"description", 2048},
                        {"msg_type", 255},
                        {"keyword_match", 50},
                        {"keyword", 255},
                        {"link", 255}},
            .indexed = {"project", "workflow_id"},
            .indexes = {{"chatbot_account", {"bot", "bot_id"}}}};
}

// An index of several columns helps only a search that fixes its first ones. `telegram_msg_user`
// is therefore needed beside `telegram_msg_day`: a search by user and day, for no particular bot,
// can't start from an index that begins with the bot.
storage::Layout TelegramMsg::Table() {
    return {.table = "telegram_msg",
            .lengths = {{"execution_uid", 32},
                        {"msgtype", 255},
                        {"user_id", 128},
                        {"user_first_name", 128},
                        {"chat_id", 255},
                        {"bot_id", 255},
                        {"day", 10}},
            .indexed = {"execution_uid"},
            .indexes = {{"telegram_msg_day", {"bot_id", "day", "user_id"}},
                        {"telegram_msg_first", {"bot_id", "is_first", "day", "user_id"}},
                        {"telegram_msg_user", {"user_id", "day"}},
                        {"telegram_msg_last", {"bot_id", "user_id", "chat_id"}}}};
}

// The unique pair lets only one of two simultaneous deliveries be marked. The numbers of messages
// are unique only within a bot, so the bot has to be part of it.
storage::Layout HandledMessage::Table() {
    return {.table = "handled_message",
            .lengths = {{"bot_id", 255}, {"message_id", 128}},
            .indexed = {"create_at"},
            .indexes = {storage::Unique("handled_message_uniq", {"bot_id", "message_id"})}};
}

// Since the index isn't unique, several runs can wait for the same receiver. `cred_hash` holds a
// bot's id, which TelegramBots::IdChanged rewrites when a token is renewed.
storage::Layout WaitForReplyAppInst::Table() {
    return {.table = "wait_for_reply_app_inst",
            .lengths = {{"project", 100},
                        {"execution_uid", 32},
                        {"node_id", 100},
                        {"cred_hash", 255},
                        {"receiver", 128},
                        {"token", 64},
                        {"own_run", 32}},
            .indexed = {"execution_uid"},
            // Earlier versions allowed one row, by an index of this name.
            .indexes = {{"wait_for_reply_uniq", {"cred_hash", "receiver"}}}};
}

// One position for each bot. TelegramBots::Store updates first and inserts only when no row was
// changed, which fits this index.
storage::Layout TelegramPosition::Table() {
    return {.table = "telegram_position",
            .lengths = {{"bot_id", 32}},
            .indexes = {storage::Unique("telegram_position_uniq", {"bot_id"})}};
}

// `press` has no length here: it takes a whole update as JSON. FindPress searches by the run,
// hence the index on `execution_uid`.
storage::Layout InlineKeyboardAppInst::Table() {
    return {.table = "inline_keyboard_app_inst",
            .lengths = {{"bot_id", 32}, {"execution_uid", 32}, {"status", 10}, {"btn_value", 100}},
            .indexed = {"execution_uid"}};
}

// An account can be in the table only once, whatever the project.
storage::Layout WeiXinKeFu::Table() {
    return {.table = "weixin_kefu",
            .lengths = {{"user", 100},
                        {"project", 100},
                        {"open_kfid", 255},
                        {"name", 255},
                        {"avatar", 512},
                        {"link", 512},
                        {"corp_id", 100}},
            .indexed = {"project"},
            .indexes = {storage::Unique("weixin_kefu_uniq", {"open_kfid"})}};
}

// A message that is delivered again can't be stored a second time, while two accounts may use the
// same `msgid`.
storage::Layout WeiXinOfficialAccountMsg::Table() {
    return {.table = "weixin_official_account_msg",
            .lengths = {{"execution_uid", 32},
                        {"appid", 100},
                        {"msgid", 128},
                        {"msg_type", 128},
                        {"from_user_name", 128},
                        {"to_user_name", 128}},
            .indexed = {"execution_uid", "from_user_name"},
            .indexes = {storage::Unique("weixin_official_account_msg_uniq", {"appid", "msgid"})}};
}

// A new record type needs its line here besides its Table(), or callers of this function don't
// learn of it.
std::vector<storage::Table> Tables() {
    return {storage::TableOf<AlertSetting>(),
            storage::TableOf<PendingAlert>(),
            storage::TableOf<LateNotice>(),
            storage::TableOf<ChatBot>(),
            storage::TableOf<TelegramMsg>(),
            storage::TableOf<HandledMessage>(),
            storage::TableOf<WaitForReplyAppInst>(),
            storage::TableOf<TelegramPosition>(),
            storage::TableOf<InlineKeyboardAppInst>(),
            storage::TableOf<WeiXinKeFu>(),
            storage::TableOf<WeiXinOfficialAccountMsg>()};
}

}  // namespace chat
