#include "chat/official_accounts/official_accounts.h"

#include <fmt/format.h>

#include <algorithm>
#include <array>

#include "base/crypto/crypto.h"
#include "base/log/log.h"
#include "chat/bots/chat_files.h"
#include "chat/bots/chat_texts.h"
#include "chat/bots/long_texts.h"
#include "chat/platforms/flat_xml.h"
#include "runs/runs.h"
#include "state/cache.h"
#include "workflows/workflows.h"

namespace chat {
namespace {

using namespace std::chrono_literals;

constexpr const char* kKind = "weixin-official-account";
// WeChat waits for 5 s.
constexpr auto kTimeToAnswer = 4s;
constexpr std::size_t kMaxReply = 2048;  // bytes
// WeChat deletes pictures after three days.
constexpr std::chrono::seconds kKeepImage = 71h;
// What WeChat takes for "no answer".
const std::string kNoReply = "success";
constexpr std::size_t kMaxId = 128;

std::int64_t SecondsNow() {
    return std::chrono::duration_cast<std::chrono::seconds>(base::Now().time_since_epoch()).count();
}

std::int64_t NumberFrom(const std::string& text) { return std::strtoll(text.c_str(), nullptr, 10); }

std::string TextReply(const std::string& text) {
    return XmlElement("MsgType", "text") + XmlElement("Content", Truncated(text, kMaxReply, " …"));
}

}  // namespace

struct OfficialAccounts::Message {
    Account account;
    WeiXinOfficialAccountMsg row;
    bool isEncrypted = false;  // WeChat takes only an encrypted answer
    Answer answer;
    base::SteadyTime receivedAt = base::SteadyNow();
};

std::vector<OfficialAccounts::Account> OfficialAccounts::Find(const std::string& app_id) {
    std::vector<Account> found;
    for (const accounts::Credential& credential :
         services_.credentials.GetCreditsByOthers("/wx_official_account/" + app_id, kKind))
        if (!credential.parameters.empty())
            found.push_back(
                {credential.project, json::To<accounts::WeiXinOfficialAccount>(json::Parse(credential.parameters))});
    if (found.empty()) base::log::Error("{} weixin official account not found", app_id);
    return found;
}

bool OfficialAccounts::CheckSignature(const std::string& app_id, const CallbackSignature& with) {
    for (const Account& account : Find(app_id)) {
        std::array<std::string_view, 3> parts{account.settings.token, with.timestamp, with.nonce};
        std::ranges::sort(parts);
        if (base::SameSecret(base::Sha1(fmt::format("{}{}{}", parts[0], parts[1], parts[2])), with.signature))
            return true;
    }
    return false;
}

void OfficialAccounts::Receive(const std::string& app_id, const CallbackSignature& with, bool wants_encrypted,
                               const std::string& body, const Answer& answer) {
    auto message = std::make_shared<Message>();
    std::string text;
    // Several projects may have entered the account; the message is for the one that knows its token.
    for (Account& account : Find(app_id)) try {
            text = account.Cipher().Decrypt(with, body);
            message->account = std::move(account);
            break;
        } catch (const CryptError& error) {
            base::log::Error("encryptor.Decrypt error: {} {}", error.ErrCode(), error.what());
        }
    if (message->account.project.empty()) return answer("");

    XmlFields fields;
    try {
        fields = ReadXml(text);
    } catch (const base::Error& error) {
        base::log::Error("Callback=>Unmarshal, {}", error.what());
        return answer("fail");
    }
    message->answer = answer;
    // Beside the encrypted message, an account that is changing over also gets the clear one, and may answer so.
    message->isEncrypted = wants_encrypted && !ReadXml(body).contains("MsgType");
    message->row = {.appid = app_id,
                    .msgid = fields["MsgId"],
                    .createTime = NumberFrom(fields["CreateTime"]),
                    .msgType = fields["MsgType"],
                    .receiveMsg = fields["Content"],
                    .fromUserName = fields["FromUserName"],
                    .toUserName = fields["ToUserName"]};
    // Events have no id.
    if (message->row.msgid.empty()) message->row.msgid = fields["FromUserName"] + "#" + fields["CreateTime"];
    if (message->row.msgid.size() > kMaxId) message->row.msgid = base::Sha256(message->row.msgid);
    try {
        Reply(message);
    } catch (const storage::DuplicateKey&) {
        answer(kNoReply);
    } catch (const storage::Unavailable&) {
        throw;
    } catch (const base::Error& error) {
        base::log::Error("no answer to the message {} of {}: {}", message->row.msgid, app_id, error.what());
        answer(kNoReply);
    }
}

// The message is stored first, which refuses it when it comes again.
void OfficialAccounts::Reply(const MessagePtr& message) {
    const accounts::WeiXinOfficialAccount& account = message->account.settings;
    const std::string& kind = account.msgType;
    if (!account.enableReplyMsg) {
        Store(*message, "");
        message->answer(kNoReply);
    } else if (kind == "text") {
        Store(*message, account.text);
        Send(*message, TextReply(account.text));
    } else if (kind == "image") {
        Store(*message, "");
        ReplyByImage(message);
    } else if (kind == "text+image") {
        const json::Object article{{"Title", account.articleTitle},
                                   {"Description", account.articleDescription},
                                   {"PicUrl", account.articlePicurl},
                                   {"Url", account.articleUrl}};
        Store(*message, json::Text(article));
        std::string elements;
        for (const auto& [name, value] : article) elements += XmlElement(name, value.get_string());
        Send(*message, XmlElement("MsgType", "news") + XmlElement("ArticleCount", "1") + "<Articles><item>" + elements +
                           "</item></Articles>");
    } else if (kind == "workflow" && account.workflowId > 0) {
        ReplyByWorkflow(message);
    } else {
        Store(*message, "");
        message->answer("");
    }
}

void OfficialAccounts::ReplyByWorkflow(const MessagePtr& message) {
    const auto workflow = services_.workflows.GetWorkflow(message->account.settings.workflowId);
    if (!workflow || workflow->project != message->account.project || !workflow->enabled) {
        Store(*message, "");
        base::ThrowInvalid(fmt::format("{} not enable", workflow ? workflow->name : "its workflow"));
    }
    const auto store = [&](storage::Connection& connection, const std::string& started) {
        WeiXinOfficialAccountMsg row = message->row;
        row.executionUid = started;
        connection.Insert(row);
    };
    const std::string uid = services_.runs.CreateExecution({.kind = runs::StartKind::Outside,
                                                            .workflow = runs::StoredWorkflow(*workflow),
                                                            .data = message->row.receiveMsg,
                                                            .executor = message->row.fromUserName,
                                                            .extraWrite = store,
                                                            .ifUnclear = runs::IfUnclear::KeepIt});
    if (uid.empty()) {
        Store(*message, "");
        base::ThrowInvalid(fmt::format("{} is running already", workflow->name));
    }
    services_.runs.Await(workflow->project, uid, kTimeToAnswer,
                         [this, message](const runs::Result& result) { ReplyByRun(message, result); });
}

void OfficialAccounts::ReplyByRun(const MessagePtr& message, const runs::Result& result) {
    const bool has_failed = result.late || result.status != runs::Status::Done;
    std::string reply = result.late ? "" : result.output;
    // Events, such as that of a new follower, wait for no answer.
    if (reply.empty() && has_failed && !message->row.receiveMsg.empty()) reply = services_.texts("notice_run_failed");
    if (reply.empty()) message->answer(kNoReply);
    else Send(*message, TextReply(reply));
    workers_.Post([this, message, result, reply] {
        if (result.late) {
            base::log::Warning("weixin-official-account {} execute timeout, stop it", result.uid);
            services_.runs.StopExecution(message->account.project, result.uid);
        }
        StoreResponse(*message, reply);
    });
}

// The first answer counts. A picture that comes too late for this message is there for the next one.
void OfficialAccounts::ReplyByImage(const MessagePtr& message) {
    const base::SteadyTime deadline = message->receivedAt + kTimeToAnswer;
    const auto timer = timers_.At(deadline, [message] { message->answer(kNoReply); });
    workers_.Post([this, message, deadline, timer] {
        try {
            const std::string id = GetImageId(message->account);
            if (base::SteadyNow() >= deadline) return;
            Send(*message, XmlElement("MsgType", "image") + "<Image>" + XmlElement("MediaId", id) + "</Image>");
            timers_.Cancel(timer);
            StoreResponse(*message, message->account.settings.image);
        } catch (const base::Error& error) {
            base::log::Error("GetImageId error:{}", error.what());
            message->answer(kNoReply);
        }
    });
}

std::string OfficialAccounts::GetImageId(const Account& account) {
    const accounts::WeiXinOfficialAccount& settings = account.settings;
    const base::NamedFile picture = services_.files.Find(account.project, settings.image);
    const std::string key =
        fmt::format("wx_official_account_imageid#{}#{}#{}#{}", settings.appid, account.project,
                    base::MD5(settings.image), picture.content.changedAt.time_since_epoch().count());
    if (const auto known = services_.cache.GetCacheValueString(key)) return *known;
    const std::string id =
        api_.UploadTmpFile({settings.appid, settings.appSecret}, "image", picture.name, picture.content);
    services_.cache.SetCacheValue(key, id, kKeepImage.count());
    return id;
}

void OfficialAccounts::Send(const Message& message, const std::string& elements) const {
    const std::string xml = "<xml>" + XmlElement("ToUserName", message.row.fromUserName) +
                            XmlElement("FromUserName", message.row.toUserName) +
                            XmlElement("CreateTime", std::to_string(SecondsNow())) + elements + "</xml>";
    message.answer(message.isEncrypted ? message.account.Cipher().Encrypt(xml) : xml);
}

void OfficialAccounts::Store(const Message& message, const std::string& response) {
    services_.databases.OfProject(message.account.project).Write([&](storage::Connection& connection) {
        WeiXinOfficialAccountMsg row = message.row;
        row.responseMsg = response;
        connection.Insert(row);
    });
}

void OfficialAccounts::StoreResponse(const Message& message, const std::string& response) {
    services_.databases.OfProject(message.account.project).Write([&](storage::Connection& connection) {
        connection.Update<WeiXinOfficialAccountMsg>("response_msg=? where appid=? and msgid=?", response,
                                                    message.row.appid, message.row.msgid);
    });
}

void OfficialAccounts::Write(storage::Connection& connection, const accounts::Credential* before,
                             const accounts::Credential* after) {
    if (!after || after->template_ != kKind || after->parameters.empty()) return;
    if (before && before->parameters == after->parameters) return;
    const auto account = json::To<accounts::WeiXinOfficialAccount>(json::Parse(after->parameters));
    if (account.workflowId > 0 &&
        connection.Count<workflows::Workflow>("where id=? and project=?", account.workflowId, after->project) == 0)
        base::ThrowInvalid("the workflow must be one of this project");
}

}  // namespace chat
