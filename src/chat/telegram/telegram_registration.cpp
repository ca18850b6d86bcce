/*
 * Brings what Telegram keeps of a bot, its command menu and its webhook, in line with the stored
 * rows. Both registrations take a lock named after the bot's id, read the rows anew while they
 * hold it and then call Telegram, so the bot passed in mainly tells which one is meant.
 * FindServing picks the credential whose settings count for both. A menu that could not be sent is
 * kept in old_ until UpdateOldMenus tries it again, while a webhook that fails is only reported by
 * the exception.
 */
#include "chat/telegram/telegram_registration.h"

#include <fmt/format.h>

#include <algorithm>

#include "base/crypto/crypto.h"
#include "base/log/log.h"
#include "base/reason.h"
#include "base/text/utf8.h"
#include "chat/bots/bots.h"
#include "chat/bots/chat_texts.h"
#include "chat/commands/bot_commands.h"
#include "chat/platforms/post.h"
#include "config/links.h"
#include "http/message.h"
#include "state/locks.h"

namespace chat {
namespace {

using namespace std::chrono_literals;

// Telegram takes no more.
constexpr std::size_t kMaxMenu = 100;
constexpr std::size_t kMaxCommand = 32;
constexpr std::size_t kMaxDescription = 256;

constexpr auto kWebhookTimeout = 5s;
constexpr std::string_view kWebhookPath = "/v1/webhook/telegram/";

// One that Telegram refuses would cost the bot its whole menu.
bool FitsMenu(std::string_view keyword) {
    // The size counts the slash: "/" alone is too short, and a slash with 32 characters, 33 in
    // all, is the longest that fits. "/man_2" passes, but "/Man" and "/a-b" don't.
    return keyword.size() > 1 && keyword.size() <= 1 + kMaxCommand && keyword.front() == '/' &&
           keyword.find_first_not_of("abcdefghijklmnopqrstuvwxyz0123456789_", 1) == keyword.npos;
}

// Telegram wants the command without its slash, so the keyword must not be empty: substr(1) would
// throw. "/list" becomes "list", and an empty description becomes "-".
json::Object MenuEntry(std::string_view keyword, std::string_view description) {
    return {{"command", keyword.substr(1)},
            {"description", description.empty() ? "-" : base::FirstCharacters(description, kMaxDescription)}};
}

}  // namespace

std::string TokenOf(const Bot& bot) { return bot.As<TelegramToken>().accessToken; }

bool IsCalledBack(const Bot& bot) { return bot.As<TelegramToken>().receiveMessage == "callback"; }

// The first credential that asks for callbacks wins, otherwise the first of the list. The result
// points into the caller's vector, which must outlive it.
const Bot* FindServing(const std::vector<Bot>& credentials) {
    if (credentials.empty()) return nullptr;
    const auto called = std::ranges::find_if(credentials, IsCalledBack);
    return called == credentials.end() ? &credentials.front() : &*called;
}

json::Array UpdateKinds() { return {"message", "callback_query"}; }

json::Array TelegramRegistration::GetTelegramSystemCommands() const {
    json::Array menu;
    for (const std::string word : {"start", "list", "man", "skills", "end_session"})
        menu.push_back(MenuEntry("/" + word, texts_("tg_cmd_" + word + "_desc")));
    return menu;
}

json::Array TelegramRegistration::MenuOf(const Platform& platform, const Bot& bot) {
    // Looked up by token, so this also finds the credentials of other projects that share the bot.
    const std::vector<Bot> credentials = bots_.OfAccount(platform, TokenOf(bot));
    const Bot* const serving = FindServing(credentials);
    json::Array menu = serving && serving->Help().enableBuiltinCmd ? GetTelegramSystemCommands() : json::Array();
    std::set<std::string> keywords;
    for (const ChatBot& command : commands_.OfBot(platform.key, bot.id)) {
        // The order of the tests matters: a disabled command is skipped before its keyword is
        // noted, so an enabled one with the same keyword can still appear. Of several enabled
        // ones, the first counts.
        if (!command.enabled || command.keyword == kAnyText || !keywords.insert(command.keyword).second) continue;
        if (FitsMenu(command.keyword) && menu.size() < kMaxMenu)
            menu.push_back(MenuEntry(command.keyword, command.description));
        else base::log::Info("[telegram] the menu of the bot {} can't show {}", bot.credentialId, command.keyword);
    }
    return menu;
}

void TelegramRegistration::RegisterTelegramCommands(const Platform& platform, const Bot& bot) {
    {
        const std::lock_guard lock(mutex_);
        // Whoever waits already will read this change, too.
        if (!waiting_.insert(bot.id).second) return;
    }
    const auto stop_waiting = [&] {
        const std::lock_guard lock(mutex_);
        waiting_.erase(bot.id);
    };
    state::LockHandle held;
    try {
        held = locks_.LockOrThrow("TelegramMenu#" + bot.id);
    } catch (const base::Error&) {
        // Without this the id would stay in waiting_, and each later change of this bot's menu
        // would return early without being sent.
        stop_waiting();
        // Others may have returned early, relying on this call to send their changes, so the menu
        // has to be remembered for them too.
        KeepOld(bot);
        throw;
    }
    // This must come after the lock is taken and before the rows are read. A change stored from
    // now on may be missed by the reading below, so its caller has to find the id gone and queue
    // for the lock itself.
    stop_waiting();
    try {
        SendMenu(platform, bot);
    } catch (const Refusal& refusal) {
        // Only people can mend a wrong token.
        if (refusal.Status() != 401 && refusal.Status() != 404) KeepOld(bot);
        throw;
    } catch (const base::Error&) {
        KeepOld(bot);
        throw;
    }
}

void TelegramRegistration::KeepOld(const Bot& bot) {
    const std::lock_guard lock(mutex_);
    // One entry for each bot is enough, as the menu is built from the stored rows when it is tried
    // again.
    old_.insert_or_assign(bot.id, bot);
}

void TelegramRegistration::UpdateOldMenus(const Platform& platform) {
    std::map<std::string, Bot> old;
    {
        const std::lock_guard lock(mutex_);
        // Emptying old_ first lets the loop run without mutex_, which RegisterTelegramCommands
        // locks itself. Bots that fail again go into the fresh map and wait for the next call.
        old.swap(old_);
    }
    for (const auto& [id, bot] : old) try {
            RegisterTelegramCommands(platform, bot);
        } catch (const base::Error& error) {
            base::log::Info("[telegram] the menu of the bot {} stays old: {}", bot.credentialId, error.what());
        }
}

void TelegramRegistration::SendMenu(const Platform& platform, const Bot& bot) {
    json::Array menu = MenuOf(platform, bot);
    if (menu.empty()) client_.Call(TokenOf(bot), "deleteMyCommands", {});
    else client_.Call(TokenOf(bot), "setMyCommands", {{"commands", std::move(menu)}});
}

void TelegramRegistration::RegisterTelegramWebhook(const Platform& platform, const Bot& bot) {
    // Held until the function returns, so that no other registration of this bot comes between
    // reading the credentials and telling Telegram.
    const state::LockHandle held = locks_.LockOrThrow("TelegramWebhook#" + bot.id);
    const std::string token = TokenOf(bot);
    const std::vector<Bot> credentials = bots_.OfAccount(platform, token);
    // Telegram refuses long polling while a webhook is set, so a bot that is polled, or has no
    // credential left, gets its webhook removed.
    if (const Bot* const serving = FindServing(credentials); !serving || !IsCalledBack(*serving)) {
        client_.Call(token, "deleteWebhook", {}, {}, kWebhookTimeout);
        return;
    }
    // Kept apart from the token, because the error text below quotes this address.
    const std::string address = config::PublicLink(settings_, kWebhookPath);
    const json::Object webhook{{"url", address + http::EncodePercent(token)},
                               {"secret_token", WebhookSecret(token)},
                               {"allowed_updates", UpdateKinds()}};
    try {
        client_.Call(token, "setWebhook", webhook, {}, kWebhookTimeout);
    } catch (const base::Error& error) {
        // Null when the failure was no refusal by Telegram; such errors are then shown with their
        // cause, like refusals other than 401 and 404.
        const auto* const refusal = dynamic_cast<const Refusal*>(&error);
        const bool is_unknown = refusal && (refusal->Status() == 401 || refusal->Status() == 404);
        base::ThrowInternal(fmt::format("Webhook:{}Error:{}", address, error.what()),
                            is_unknown ? base::OnPages("credentials.bot_unknown")
                                       : base::OnPages("credentials.bot_refused").With("cause", error.what()));
    }
}

// Computed from the salt and the token rather than stored, so it can be worked out again when a
// delivery comes in. After a change of the salt, a webhook has to be registered again to carry the
// new word.
std::string TelegramRegistration::WebhookSecret(const std::string& bot_token) const {
    return base::MD5(fmt::format("telegram-webhook/{}/{}", settings_.salt, bot_token));
}

}  // namespace chat
