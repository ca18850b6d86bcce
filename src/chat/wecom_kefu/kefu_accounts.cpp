#include "chat/wecom_kefu/kefu_accounts.h"

#include <fmt/format.h>

#include <algorithm>
#include <set>

#include "base/log/log.h"
#include "chat/bots/answer_queue.h"
#include "chat/bots/bots.h"
#include "chat/bots/chat_files.h"
#include "chat/wecom_kefu/wecom_kefu.h"

namespace chat {
namespace {

using namespace std::chrono_literals;

constexpr int kPage = 100;
constexpr auto kAvatarTimeout = 10s;  // somebody waits for it
// An account that WeCom doesn't list any more stays so long.
constexpr auto kKeepUnlisted = 24h;

struct Kefu {
    std::string openKfid;
    std::string name;
    std::string avatar;

    static constexpr json::Keys kJsonKeys = json::Keys::Snake;
};
BOOST_DESCRIBE_STRUCT(Kefu, (), (openKfid, name, avatar))

struct AccountList {
    std::vector<Kefu> accountList;

    static constexpr json::Keys kJsonKeys = json::Keys::Snake;
};
BOOST_DESCRIBE_STRUCT(AccountList, (), (accountList))

std::string TextIn(const json::Object& answer, std::string_view key) {
    const json::Value* const value = answer.if_contains(key);
    return value && value->is_string() ? std::string(value->get_string()) : "";
}

}  // namespace

accounts::Page<ChatBot> KefuAccounts::GetWeiXinKeFuList(const std::string& project, std::int64_t limit,
                                                        std::int64_t offset) {
    return databases_.Main().Read([&](storage::Connection& connection) {
        accounts::Page<ChatBot> page{.total = connection.Count<WeiXinKeFu>("where project=?", project)};
        for (const WeiXinKeFu& account :
             connection.Select<WeiXinKeFu>("where project=? order by id desc limit ? offset ?", project,
                                           accounts::PageLimit(limit), accounts::PageOffset(offset))) {
            ChatBot command =
                connection
                    .Find<ChatBot>("where project=? and bot=? and bot_id=?", project, platform_.key, account.openKfid)
                    .value_or(ChatBot{.project = project,
                                      .workflowId = 0,
                                      .bot = std::string(platform_.key),
                                      .botId = account.openKfid});
            command.name = account.name;
            command.avatar = account.avatar;
            command.link = account.link;
            page.list.push_back(std::move(command));
        }
        return page;
    });
}

// True when it is new here.
bool KefuAccounts::Keep(const WeiXinKeFu& account) {
    return databases_.Main().Write([&](storage::Connection& connection) {
        if (!account.link.empty())
            connection.Update<WeiXinKeFu>("link=? where open_kfid=?", account.link, account.openKfid);
        if (connection.Update<WeiXinKeFu>("name=?, avatar=?, corp_id=? where open_kfid=?", account.name, account.avatar,
                                          account.corpId, account.openKfid) > 0)
            return false;
        WeiXinKeFu row = account;
        connection.Insert(row);
        return true;
    });
}

std::string KefuAccounts::GetWeiXinKeFuContactWay(const Bot& bot, const std::string& open_kfid) {
    return TextIn(
        platform_.Api().Call(WecomKefu::AppOf(bot), "/cgi-bin/kf/add_contact_way", {{"open_kfid", open_kfid}}), "url");
}

std::string KefuAccounts::UploadAvatar(const Bot& bot, const std::string& avatar) {
    const auto [name, content] = files_.Find(bot.project, avatar);
    return platform_.Api().UploadTmpFile(WecomKefu::AppOf(bot), "image", name, content, {}, kAvatarTimeout);
}

std::string KefuAccounts::AddWeiXinKeFu(const Bot& bot, const std::string& user, const std::string& name,
                                        const std::string& avatar) {
    const json::Object answer = platform_.Api().Call(WecomKefu::AppOf(bot), "/cgi-bin/kf/account/add",
                                                     {{"name", name}, {"media_id", UploadAvatar(bot, avatar)}});
    const std::string id = TextIn(answer, "open_kfid");
    if (id.empty()) base::ThrowInternal("WeCom gives the new account no id");
    WeiXinKeFu account{
        .user = user, .project = bot.project, .openKfid = id, .name = name, .corpId = WecomKefu::AppOf(bot).id};
    try {
        account.link = GetWeiXinKeFuContactWay(bot, id);
    } catch (const base::Error& error) {
        // The next look at the list brings it; another account mustn't be made for it.
        base::log::Error("the account {} of the customer service has no link yet: {}", id, error.what());
    }
    Keep(account);
    return id;
}

void KefuAccounts::UpdateWeiXinKeFu(const Bot& bot, const std::string& open_kfid, const std::string& name,
                                    const std::string& avatar) {
    platform_.Api().Call(WecomKefu::AppOf(bot), "/cgi-bin/kf/account/update",
                         {{"open_kfid", open_kfid}, {"name", name}, {"media_id", UploadAvatar(bot, avatar)}});
}

void KefuAccounts::DelWeiXinKeFu(const std::string& project, const std::string& open_kfid) {
    const auto account = databases_.Main().Read([&](storage::Connection& connection) {
        return connection.Find<WeiXinKeFu>("where open_kfid=? and project=?", open_kfid, project);
    });
    if (!account) base::ThrowInvalid("the project has no such account of the customer service");
    const std::vector<Bot> bots = bots_.OfProject(platform_, project);
    const auto bot =
        std::ranges::find(bots, account->corpId, [](const Bot& each) { return WecomKefu::AppOf(each).id; });
    if (bot == bots.end()) base::ThrowInvalid("the project has no credential for the company of this account");
    platform_.Api().Call(WecomKefu::AppOf(*bot), "/cgi-bin/kf/account/del", {{"open_kfid", open_kfid}});
    databases_.Main().Write([&](storage::Connection& connection) {
        connection.Delete<WeiXinKeFu>("where open_kfid=? and project=?", open_kfid, project);
    });
}

KefuAccounts::Synced KefuAccounts::SyncKeFuAccountListByUser(const std::string& project, const std::string& user) {
    Synced synced;
    std::set<std::string> companies;
    for (const Bot& bot : bots_.OfProject(platform_, project)) {
        const WeixinApp app = WecomKefu::AppOf(bot);
        if (!companies.insert(app.id).second) continue;
        for (int offset = 0;; offset += kPage) {
            const auto page = json::To<AccountList>(
                platform_.Api().Call(app, "/cgi-bin/kf/account/list", {{"offset", offset}, {"limit", kPage}}));
            for (const Kefu& kefu : page.accountList) {
                WeiXinKeFu account{.user = user,
                                   .project = project,
                                   .openKfid = kefu.openKfid,
                                   .name = kefu.name,
                                   .avatar = kefu.avatar,
                                   .corpId = app.id};
                try {
                    account.link = GetWeiXinKeFuContactWay(bot, kefu.openKfid);
                } catch (const base::Error& error) {
                    base::log::Error("no link to the account {} of the customer service: {}", kefu.openKfid,
                                     error.what());
                }
                ++(Keep(account) ? synced.added : synced.updated);
            }
            if (page.accountList.size() < kPage) break;
        }
    }
    if (companies.empty()) return synced;
    databases_.Main().Write([&](storage::Connection& connection) {
        connection.Delete<WeiXinKeFu>("where project=? and update_at<=?", project, base::Now() - kKeepUnlisted);
    });
    base::log::Info("the customer service of {} has {} new accounts and {} others", project, synced.added,
                    synced.updated);
    return synced;
}

void KefuAccounts::SyncLater(const std::string& project, const std::string& user) {
    answers_.Later("list the accounts of the customer service",
                   [this, project, user] { SyncKeFuAccountListByUser(project, user); });
}

void KefuAccounts::Follow(const accounts::Credential*, const accounts::Credential* after) {
    if (after && after->template_ == platform_.credential) SyncLater(after->project, after->user);
}

}  // namespace chat
