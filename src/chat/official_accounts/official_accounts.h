#pragma once

#include <functional>
#include <memory>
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
}
namespace workflows {
class Workflows;
struct Workflow;
}  // namespace workflows

namespace chat {

class ChatFiles;
class ChatTexts;

// Answers what people write to a company's official account at WeChat: by a fixed text, picture or article, or by what
// a workflow gives. Such an account can only reply to a message at once.
class OfficialAccounts final : public accounts::CredentialBinding {
public:
    struct Services {
        storage::Databases& databases;
        state::Cache& cache;
        accounts::Credentials& credentials;
        workflows::Workflows& workflows;
        const ChatFiles& files;
        runs::Runs& runs;
        const ChatTexts& texts;
    };
    OfficialAccounts(const Services& services, http::Client& client, const std::string& address)
        : services_(services), api_(client, address, WeixinApi::Service::OfficialAccounts, services.cache) {}
    ~OfficialAccounts() override { Stop(); }

    // Whether this comes from WeChat, which checks the server's address.
    bool CheckSignature(const std::string& app_id, const CallbackSignature& with);

    // Gives the answer to a message, once and on any thread, within the time that WeChat waits. Nothing but the log
    // learns why a message is refused. `wants_encrypted`: WeChat said so in the address. Throws Error, without an
    // answer, while the database is away.
    using Answer = std::function<void(const std::string& body)>;
    void Receive(const std::string& app_id, const CallbackSignature& with, bool wants_encrypted,
                 const std::string& body, const Answer& answer);
    void Stop() { workers_.Stop(); }

    // Refuses a workflow of another project.
    void Write(storage::Connection& connection, const accounts::Credential* before,
               const accounts::Credential* after) override;
    void Follow(const accounts::Credential*, const accounts::Credential*) override {}

private:
    struct Account {
        std::string project;
        accounts::WeiXinOfficialAccount settings;

        Encryptor Cipher() const { return {settings.appid, settings.token, settings.encodingAesKey}; }
    };
    struct Message;
    using MessagePtr = std::shared_ptr<const Message>;

    std::vector<Account> Find(const std::string& app_id);
    void Reply(const MessagePtr& message);
    void ReplyByWorkflow(const MessagePtr& message);
    void ReplyByRun(const MessagePtr& message, const runs::Result& result);
    void ReplyByImage(const MessagePtr& message);
    std::string GetImageId(const Account& account);
    void Send(const Message& message, const std::string& elements) const;
    void Store(const Message& message, const std::string& response);
    void StoreResponse(const Message& message, const std::string& response);

    const Services services_;
    WeixinApi api_;
    runs::Timers timers_;
    base::Workers workers_{"official accounts", 16};
};

}  // namespace chat
