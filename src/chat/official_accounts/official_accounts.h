#pragma once

#include <chrono>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "accounts/credentials/credentials.h"
#include "base/workers.h"
#include "chat/official_accounts/official_account_message.h"
#include "chat/platforms/callback_cipher.h"
#include "chat/platforms/weixin_api.h"
#include "runs/live/timers.h"
#include "storage/database.h"

namespace runs {
class Runs;
struct Result;
}  // namespace runs
namespace state {
class Cache;
class Locks;
}  // namespace state
namespace workflows {
class Workflows;
struct Workflow;
}  // namespace workflows

namespace chat {

class AskedAgents;
class ChatFiles;
class ChatTexts;

// The parameters of an account's credential.
struct WeiXinOfficialAccount {
    std::string appid;
    std::string appSecret;
    std::string token;
    std::string encodingAesKey;
    bool enableReplyMsg = false;
    std::string text;
    std::string msgType;  // "text", "image", "text+image" or "workflow"
    std::string image;
    std::int64_t workflowId = 0;
    std::string articleTitle;
    std::string articleDescription;
    std::string articlePicurl;
    std::string articleUrl;

    static constexpr json::Keys kJsonKeys = json::Keys::Snake;
};
BOOST_DESCRIBE_STRUCT(WeiXinOfficialAccount, (),
                      (appid, appSecret, token, encodingAesKey, enableReplyMsg, text, msgType, image, workflowId,
                       articleTitle, articleDescription, articlePicurl, articleUrl))

// Answers what people write to a company's official account at WeChat: by a fixed text, picture or article, or by what
// a workflow gives. Such an account can only reply to a message at once.
class OfficialAccounts final : public accounts::CredentialBinding {
public:
    struct Services {
        storage::Databases& databases;
        state::Cache& cache;
        state::Locks& locks;
        accounts::Credentials& credentials;
        workflows::Workflows& workflows;
        const ChatFiles& files;
        runs::Runs& runs;
        AskedAgents& agents;
        const ChatTexts& texts;
    };
    OfficialAccounts(const Services& services, http::Client& client, const std::string& address)
        : services_(services), api_(client, address, WeixinApi::Service::OfficialAccounts, services.cache) {}
    ~OfficialAccounts() override { Stop(); }

    // Whether this comes from WeChat, which checks the server's address.
    bool CheckSignature(const std::string& app_id, const CallbackSignature& with);

    struct Caller {
        std::function<void(const std::string& body)> answer;
        std::function<bool()> hasLeft;
    };
    // Answers a message, once and on any thread, within the time that WeChat waits. Nothing but the log learns why a
    // message is refused. `wants_encrypted`: WeChat said so in the address. Throws Error, without an answer, while the
    // database is away.
    void Receive(const std::string& app_id, const CallbackSignature& with, bool wants_encrypted,
                 const std::string& body, const Caller& caller);
    void Stop() { workers_.Stop(); }

    // Refuses a workflow of another project.
    void Write(storage::Connection& connection, const accounts::Credential* before,
               const accounts::Credential* after) override;
    void Follow(const accounts::Credential*, const accounts::Credential*) override {}

private:
    struct Account {
        std::string project;
        WeiXinOfficialAccount settings;

        Encryptor Cipher() const { return {settings.appid, settings.token, settings.encodingAesKey}; }
    };
    struct Message;
    using MessagePtr = std::shared_ptr<const Message>;

    std::vector<Account> Find(const std::string& app_id);
    void Reply(const MessagePtr& message);
    std::optional<WeiXinOfficialAccountMsg> FindStored(const Message& message);
    void Repeat(const MessagePtr& message, const WeiXinOfficialAccountMsg& known);
    void ReplyByWorkflow(const MessagePtr& message);
    bool IsAgentThinking(const Message& message);
    void AwaitRun(const MessagePtr& message, const std::string& uid, std::chrono::milliseconds patience);
    std::string ReplyOf(const Message& message, const runs::Result& result);
    runs::Result AnsweredBy(const Message& message, runs::Result result);
    void ReplyByRun(const MessagePtr& message, const runs::Result& result);
    void LeaveOpen(const MessagePtr& message);
    bool Give(const MessagePtr& message, const std::string& reply);
    void KeepReply(const Message& message, const std::string& reply);
    void ReplyByImage(const MessagePtr& message);
    std::string GetImageId(const Account& account);
    void Send(const Message& message, const std::string& elements) const;
    bool ClaimAnswer(const Message& message, const std::string& response);
    void Store(const Message& message, const std::string& response);
    void StoreResponse(const Message& message, const std::string& response);

    const Services services_;
    WeixinApi api_;
    runs::Timers timers_;
    base::Workers workers_{"official accounts", 16};
};

}  // namespace chat
