#include "chat/wecom_kefu/kefu_messages.h"

#include <algorithm>

#include "base/log/log.h"
#include "chat/bots/bots.h"
#include "chat/commands/bot_commands.h"
#include "chat/messages/message_flow.h"
#include "chat/messages/message_log.h"
#include "chat/platforms/post.h"
#include "chat/wecom_kefu/kefu_accounts.h"
#include "chat/wecom_kefu/kefu_message.h"
#include "chat/wecom_kefu/wecom_kefu.h"
#include "config/links.h"
#include "state/locks.h"
#include "workflows/workflows.h"
#include "workspace/files/uploads.h"

namespace chat {
namespace {

using namespace std::chrono_literals;

constexpr auto kClockDifference = 1min;  // between WeCom and this server

struct MessagePage {
    std::string nextCursor;
    int hasMore = 0;
    std::vector<json::Value> msgList;

    static constexpr json::Keys kJsonKeys = json::Keys::Snake;
};
BOOST_DESCRIBE_STRUCT(MessagePage, (), (nextCursor, hasMore, msgList))

std::string CompanyOf(const Bot& bot) { return WecomKefu::AppOf(bot).id; }

// Whether the workflow wants this kind of message. Only texts and events can be chosen. What a colleague writes to the
// customer is for that one alone.
bool Takes(const ChatBot& command, const KfMessage& message) {
    if (message.msgtype != "event" && message.origin != kFromCustomer) return false;
    if (message.msgtype != "text" && message.msgtype != "event") return true;
    const std::string kind =
        message.msgtype == "text" ? "text" : "event/" + (message.event ? message.event->eventType : "");
    const auto kinds = json::To<std::vector<std::string>>(json::Parse(command.msgType));
    return std::ranges::find(kinds, kind) != kinds.end();
}

}  // namespace

void KefuMessages::SyncWeiXinWorkMsg(const Bot& bot, const std::string& open_kfid, const std::string& token) {
    bool is_new = false;
    const bool is_its_own = services_.databases.Main().Write([&](storage::Connection& connection) {
        const auto known = connection.Find<WeiXinKeFu>("where open_kfid=?", open_kfid);
        is_new = !known;
        if (known) {
            if (known->corpId != CompanyOf(bot)) return false;
            connection.Update<WeiXinKeFu>("pulls_wanted=pulls_wanted+1 where id=?", known->id);
        } else {
            WeiXinKeFu account{
                .project = bot.project, .openKfid = open_kfid, .corpId = CompanyOf(bot), .pullsWanted = 1};
            connection.Insert(account);
        }
        return true;
    });
    if (!is_its_own)
        return base::log::Warning("the credential {} speaks for an account of another company", bot.credentialId);
    if (is_new) services_.accounts.SyncLater(bot.project, "");
    PullInTurn(bot, open_kfid, token);
}

// As if WeCom had announced messages of each account that has a workflow.
void KefuMessages::WantAll() {
    services_.databases.Main().Write([&](storage::Connection& connection) {
        connection.Update<WeiXinKeFu>(
            "pulls_wanted=1 where pulls_wanted=0 and open_kfid in (select bot_id from chatbot where bot=? and "
            "enabled=?)",
            services_.platform.key, true);
    });
}

void KefuMessages::Resume() {
    if (!has_resumed_) WantAll();
    has_resumed_ = true;
    const auto left = services_.databases.Main().Read(
        [](storage::Connection& connection) { return connection.Select<WeiXinKeFu>("where pulls_wanted>0"); });
    if (left.empty()) return;
    const std::vector<Bot> bots = services_.bots.All(services_.platform);
    for (const WeiXinKeFu& account : left) {
        bool has_credential = false;
        // One of them may have a wrong secret.
        for (const Bot& bot : bots) {
            if (CompanyOf(bot) != account.corpId) continue;
            has_credential = true;
            PullInTurn(bot, account.openKfid, "");
        }
        if (!has_credential)
            services_.databases.Main().Write([&](storage::Connection& connection) {
                connection.Update<WeiXinKeFu>("pulls_wanted=0 where id=?", account.id);
            });
    }
}

void KefuMessages::Stop() {
    end_.request_stop();
    pulls_.Stop();
}

void KefuMessages::PullInTurn(const Bot& bot, const std::string& open_kfid, const std::string& token) {
    services_.locks.Lock("kefu#" + open_kfid, end_.get_token(), [=, this](const state::LockHandle& held) {
        pulls_.Post([=, this] {
            const state::LockHandle turn = held;
            try {
                Pull(bot, open_kfid, token);
            } catch (const base::Error& error) {
                base::log::Error("the messages of {} can't be fetched: {} {}", open_kfid, error.what(), error.Cause());
            }
        });
    });
}

void KefuMessages::Pull(const Bot& bot, const std::string& open_kfid, std::string token) {
    auto account = services_.databases.Main().Read(
        [&](storage::Connection& connection) { return connection.Find<WeiXinKeFu>("where open_kfid=?", open_kfid); });
    // Whoever had the turn before may have fetched them all.
    if (!account || account->pullsWanted == 0) return;
    for (bool has_more = true; has_more && !end_.stop_requested();) {
        const auto target = TargetOf(bot, open_kfid);
        // Whoever can't fetch the messages must not get them: anybody can enter the id of a company.
        const auto page = json::To<MessagePage>(SyncMsg(target ? target->bot : bot, *account, token));
        if (target)
            for (const json::Value& message : page.msgList) Receive(*target, message);
        has_more = page.hasMore != 0 && !page.nextCursor.empty() && page.nextCursor != account->nextCursor;
        if (!page.nextCursor.empty()) account->nextCursor = page.nextCursor;
        // An announcement that has come meanwhile has its own turn.
        services_.databases.Main().Write([&](storage::Connection& connection) {
            connection.Update<WeiXinKeFu>("next_cursor=?, pulls_wanted=pulls_wanted-? where id=?", account->nextCursor,
                                          has_more ? 0 : account->pullsWanted, account->id);
        });
    }
}

json::Object KefuMessages::SyncMsg(const Bot& bot, const WeiXinKeFu& account, std::string& token) {
    const auto ask = [&] {
        return services_.platform.Api().Call(WecomKefu::AppOf(bot), "/cgi-bin/kf/sync_msg",
                                             {{"cursor", account.nextCursor},
                                              {"token", token},
                                              {"limit", 0},
                                              {"voice_format", 0},
                                              {"open_kfid", account.openKfid}},
                                             end_.get_token(), 5s);
    };
    try {
        return ask();
    } catch (const Refusal&) {
        // The token may have expired. Without one, WeCom answers only now and then.
        if (token.empty()) throw;
        token.clear();
        return ask();
    }
}

// Only one workflow is bound to the account and switched on. While none is, customers hear so.
std::optional<KefuMessages::Target> KefuMessages::TargetOf(const Bot& bot, const std::string& open_kfid) {
    std::vector<ChatBot> commands = services_.commands.OfBot(services_.platform.key, open_kfid);
    std::ranges::stable_partition(commands, &ChatBot::enabled);
    for (ChatBot& command : commands) {
        auto own = services_.bots.Find(services_.platform, command.project, command.credId);
        const auto workflow = services_.workflows.GetWorkflow(command.workflowId);
        if (own && workflow && CompanyOf(*own) == CompanyOf(bot))
            return Target{std::move(command), *std::move(own), workflow->user};
        base::log::Warning("the workflow {} is bound to an account of another company", command.workflowId);
    }
    return std::nullopt;
}

// One that can't be read must not keep the others.
void KefuMessages::Receive(const Target& target, const json::Value& data) try {
    const ChatBot& command = target.command;
    auto message = json::To<KfMessage>(data);
    if (message.msgtype == "event" && message.event) {
        message.externalUserid = message.event->externalUserid;
        message.openKfid = message.event->openKfid;
    }
    if (!Takes(command, message))
        return base::log::Debug("workflowId:{}, chatbot:{}, msgType:{} not in allowed:{}, ignore", command.workflowId,
                                command.id, message.msgtype, command.msgType);
    // At first, WeCom hands out what customers have written in the last days, before the workflow was bound to the
    // account.
    if (base::Time(std::chrono::seconds(message.sendTime)) < command.createAt - kClockDifference) return;
    if (services_.log.WasHandled(command.botId, message.msgid)) return;
    if (message.msgtype == "image" && message.image) message.image->mediaUrl = Download(target, message.image->mediaId);
    const ChatMessage read = services_.platform.Read(target.bot, json::ToValue(message).get_object());
    services_.flow.Receive(services_.platform, read.chat.bot, read);
} catch (const storage::Unavailable&) {
    throw;
} catch (const base::Error& error) {
    base::log::Error("a message of the customer service is ignored: {}", error.what());
}

// Returns the link to the picture; "" when there is none.
std::string KefuMessages::Download(const Target& target, const std::string& media_id) try {
    const WeixinApi::Media media =
        services_.platform.Api().GetTmpFile(WecomKefu::AppOf(target.bot), media_id, end_.get_token());
    const std::string id = services_.uploads.Add(target.command.project, target.user,
                                                 media.name.empty() ? "image.jpg" : media.name, media.content);
    return config::PublicLink(services_.settings, "/v1/user/download/" + id);
} catch (const storage::Unavailable&) {
    throw;
} catch (const base::Error& error) {
    base::log::Error("syncMsg=>GetWxWorkTmpFile=>{}, mediaId:{}, err:{}", target.command.project, media_id,
                     error.what());
    return "";
}

}  // namespace chat
