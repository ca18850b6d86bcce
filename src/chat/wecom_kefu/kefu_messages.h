#pragma once

#include <optional>
#include <stop_token>
#include <string>

#include "base/json/json.h"
#include "base/workers.h"
#include "chat/bots/bot.h"
#include "chat/commands/chat_bot.h"
#include "chat/wecom_kefu/kefu_account.h"
#include "config/settings.h"
#include "storage/database.h"

namespace state {
class Locks;
}
namespace workflows {
class Workflows;
}
namespace workspace {
class Uploads;
}

namespace chat {

class BotCommands;
class Bots;
class KefuAccounts;
class MessageFlow;
class MessageLog;
class WecomKefu;

// Fetches what customers write. WeCom only announces messages, so an announcement is stored until they have been
// fetched and dealt with; one process at a time does so for each account.
class KefuMessages {
public:
    struct Services {
        storage::Databases& databases;
        state::Locks& locks;
        const config::CmdFlag& settings;
        workflows::Workflows& workflows;
        workspace::Uploads& uploads;
        Bots& bots;
        BotCommands& commands;
        MessageLog& log;
        MessageFlow& flow;
        KefuAccounts& accounts;
        WecomKefu& platform;
    };
    explicit KefuMessages(const Services& services) : services_(services) {}
    ~KefuMessages() { Stop(); }

    // WeCom has told the bot's app that an account has messages. `token` opens them for ten minutes. When this returns,
    // they will be fetched, whatever happens.
    void SyncWeiXinWorkMsg(const Bot& bot, const std::string& open_kfid, const std::string& token);
    // Fetches what an outage or a killed process has left; at the first time, also what customers have written since
    // WeCom has given up telling this server.
    void Resume();
    void Stop();

private:
    // What the account's messages start, and the credential that its workflow names.
    struct Target {
        ChatBot command;
        Bot bot;
        std::string user;  // the workflow's
    };

    void WantAll();
    void PullInTurn(const Bot& bot, const std::string& open_kfid, const std::string& token);
    void Pull(const Bot& bot, const std::string& open_kfid, std::string token);
    json::Object SyncMsg(const Bot& bot, const WeiXinKeFu& account, std::string& token);
    std::optional<Target> TargetOf(const Bot& bot, const std::string& open_kfid);
    void Receive(const Target& target, const json::Value& data);
    std::string Download(const Target& target, const std::string& media_id);

    const Services services_;
    std::stop_source end_;
    bool has_resumed_ = false;  // only for `Resume`
    base::Workers pulls_{"customer service", 16};
};

}  // namespace chat
