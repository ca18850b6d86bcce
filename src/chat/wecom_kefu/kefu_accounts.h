#pragma once

#include <cstdint>
#include <string>

#include "accounts/credentials/credentials.h"
#include "accounts/page.h"
#include "chat/bots/bot.h"
#include "chat/commands/chat_bot.h"
#include "chat/wecom_kefu/kefu_account.h"
#include "storage/database.h"

namespace chat {

class AnswerQueue;
class Bots;
class ChatFiles;
class WecomKefu;

// The accounts of the customer service that projects have at WeCom. All that call WeCom throw Error when it refuses or
// doesn't answer, and have changed nothing here then.
class KefuAccounts final : public accounts::CredentialBinding {
public:
    KefuAccounts(storage::Databases& databases, Bots& bots, WecomKefu& platform, const ChatFiles& files,
                 AnswerQueue& answers)
        : databases_(databases), bots_(bots), platform_(platform), files_(files), answers_(answers) {}

    // Newest first: each account's command with its current name, avatar and link. Without a workflow, the command has
    // no id.
    accounts::Page<ChatBot> GetWeiXinKeFuList(const std::string& project, std::int64_t limit, std::int64_t offset);

    // The avatar is a picture of the project, as `ChatFiles::Find` takes it. Returns the new account's id.
    std::string AddWeiXinKeFu(const Bot& bot, const std::string& user, const std::string& name,
                              const std::string& avatar);
    void UpdateWeiXinKeFu(const Bot& bot, const std::string& open_kfid, const std::string& name,
                          const std::string& avatar);
    // Also at WeCom.
    void DelWeiXinKeFu(const std::string& project, const std::string& open_kfid);

    struct Synced {
        int added = 0;
        int updated = 0;
    };
    // Makes the list here follow WeCom's, for all companies of the project.
    Synced SyncKeFuAccountListByUser(const std::string& project, const std::string& user);
    // The same on another thread. A failure is logged.
    void SyncLater(const std::string& project, const std::string& user);

    // The accounts of a new credential are to be found in the list.
    void Follow(const accounts::Credential* before, const accounts::Credential* after) override;

private:
    bool Keep(const WeiXinKeFu& account);
    std::string GetWeiXinKeFuContactWay(const Bot& bot, const std::string& open_kfid);
    std::string UploadAvatar(const Bot& bot, const std::string& avatar);

    storage::Databases& databases_;
    Bots& bots_;
    WecomKefu& platform_;
    const ChatFiles& files_;
    AnswerQueue& answers_;
};

}  // namespace chat
