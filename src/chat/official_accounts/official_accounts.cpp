/*
 * Answers the messages that WeChat delivers for official accounts. Receive finds the project whose
 * settings decrypt a message, looks for its row under a lock, and goes on with Reply for a new
 * message or Repeat for a known one. Fixed replies are stored and sent; a workflow's run is
 * awaited, and its result comes through a worker to ReplyByRun, which sends it, keeps it for the
 * next delivery or leaves the request open. Deliveries of one message meet in its row:
 * isUnanswered says whether the answer can still be claimed, and responseMsg holds it.
 */
#include "chat/official_accounts/official_accounts.h"

#include <fmt/format.h>

#include <algorithm>
#include <array>

#include "accounts/credentials/parameters.h"
#include "base/crypto/crypto.h"
#include "base/log/log.h"
#include "chat/bots/asked_agents.h"
#include "chat/bots/chat_files.h"
#include "chat/bots/chat_texts.h"
#include "chat/bots/long_texts.h"
#include "chat/bots/models_words.h"
#include "chat/platforms/flat_xml.h"
#include "runs/runs.h"
#include "state/cache.h"
#include "state/locks.h"
#include "workflows/workflows.h"

namespace chat {
namespace {

using namespace std::chrono_literals;

constexpr const char* kKind = "weixin-official-account";
// WeChat waits for 5 s. A message without an answer it sends three times in all, one behind the other, and any of these
// deliveries may get the answer. Close to its end it may no longer be heard.
constexpr auto kTimeToUpload = 4s;
constexpr auto kTimeToHear = 4500ms;
// Three waits of 5 s make 15 s from the first delivery. The third comes after about 10 s, so 14 s
// leaves it a second to carry the answer.
constexpr auto kTimeToAnswer = 14s;
constexpr auto kTimeToRepeat = 15s;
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

WeiXinOfficialAccount SettingsOf(const accounts::Credential& credential) {
    return accounts::ReadParameters<WeiXinOfficialAccount>(json::To<json::Object>(json::Parse(credential.parameters)));
}

// Gives only the elements inside the envelope, which Send adds. The text is cut here and not
// before, so the database keeps the whole answer.
std::string TextReply(const std::string& text) {
    return XmlElement("MsgType", "text") + XmlElement("Content", Truncated(text, kMaxReply, " …"));
}

}  // namespace

// One delivery. Once Receive has filled it, timers, workers and the callbacks of runs share it by
// a pointer to const, which keeps it alive until the last of them is done.
struct OfficialAccounts::Message {
    Account account;
    WeiXinOfficialAccountMsg row;
    bool isEncrypted = false;  // WeChat takes only an encrypted answer
    Caller caller;
    // Must stand before firstAt, which is initialised from it in the order of declaration.
    base::SteadyTime receivedAt = base::SteadyNow();
    base::SteadyTime firstAt = receivedAt;  // when it came for the first time

    bool IsHeard() const { return !caller.hasLeft() && base::SteadyNow() < receivedAt + kTimeToHear; }
};

std::vector<OfficialAccounts::Account> OfficialAccounts::Find(const std::string& app_id) {
    std::vector<Account> found;
    for (const accounts::Credential& credential :
         services_.credentials.GetCreditsByOthers("/wx_official_account/" + app_id, kKind))
        if (!credential.parameters.empty()) found.push_back({credential.project, SettingsOf(credential)});
    if (found.empty()) base::log::Error("{} weixin official account not found", app_id);
    return found;
}

bool OfficialAccounts::CheckSignature(const std::string& app_id, const CallbackSignature& with) {
    for (const Account& account : Find(app_id)) {
        // The three parts are sorted and joined before hashing: token "tok", timestamp "1700" and
        // nonce "abc" give the SHA-1 of "1700abctok". One project whose token fits is enough.
        std::array<std::string_view, 3> parts{account.settings.token, with.timestamp, with.nonce};
        std::ranges::sort(parts);
        if (base::SameSecret(base::Sha1(fmt::format("{}{}{}", parts[0], parts[1], parts[2])), with.signature))
            return true;
    }
    return false;
}

void OfficialAccounts::Receive(const std::string& app_id, const CallbackSignature& with, bool wants_encrypted,
                               const std::string& body, const Caller& caller) {
    auto message = std::make_shared<Message>();
    std::string text;
    // Several projects may have entered the account; the message is for the one that knows its token.
    for (Account& account : Find(app_id)) try {
            // The signature is checked with this account's token before anything is decrypted, so
            // a wrong token ends in a CryptError and the next account is tried.
            text = account.Cipher().Decrypt(with, body);
            message->account = std::move(account);
            break;
        } catch (const CryptError& error) {
            base::log::Error("encryptor.Decrypt error: {} {}", error.ErrCode(), error.what());
        }
    if (message->account.project.empty()) {
        if (!wants_encrypted)
            base::log::Error("the official account {} sends clear messages: choose the safe mode at WeChat", app_id);
        return caller.answer("");
    }

    XmlFields fields;
    try {
        fields = ReadXml(text);
    } catch (const base::Error& error) {
        base::log::Error("Callback=>Unmarshal, {}", error.what());
        return caller.answer("fail");
    }
    message->caller = caller;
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
    // Stands after the id made for events, so that one is bounded as well. Each delivery gives the
    // same hash.
    if (message->row.msgid.size() > kMaxId) message->row.msgid = base::Sha256(message->row.msgid);
    try {
        // Two quick ones must not both ask an agent.
        const state::LockHandle held =
            services_.locks.LockOrThrow(fmt::format("chat#{}#{}", app_id, message->row.fromUserName));
        // Looking up and storing happen under the same lock, so of two deliveries at once the
        // second finds the row of the first.
        if (const auto known = FindStored(*message)) {
            // A steady clock means nothing to other processes, so the row's age comes from the
            // wall clock: stored 5 s ago, firstAt lies 5 s before receivedAt. A clock that runs
            // behind would give a negative age, which counts as 0.
            message->firstAt -= std::max(base::Now() - known->createAt, 0ms);
            Repeat(message, *known);
        } else {
            Reply(message);
        }
    } catch (const storage::DuplicateKey&) {
        caller.answer(kNoReply);
    } catch (const storage::Unavailable&) {
        // Must come before the handler of base::Error, which would answer "success" and so end
        // WeChat's repeats.
        throw;
    } catch (const base::Error& error) {
        base::log::Error("no answer to the message {} of {}: {}", message->row.msgid, app_id, error.what());
        caller.answer(kNoReply);
    }
}

std::optional<WeiXinOfficialAccountMsg> OfficialAccounts::FindStored(const Message& message) {
    return services_.databases.OfProject(message.account.project).Read([&](storage::Connection& connection) {
        return connection.Find<WeiXinOfficialAccountMsg>("where appid=? and msgid=?", message.row.appid,
                                                         message.row.msgid);
    });
}

// WeChat repeats a message whose answer it hasn't got. Where its run has yet to give one, this delivery waits for it,
// too.
void OfficialAccounts::Repeat(const MessagePtr& message, const WeiXinOfficialAccountMsg& known) {
    // Fixed replies and notices are stored as answered, so their repeats end here. For a run's
    // row, either KeepReply has left an answer that no delivery could carry, or the run is awaited
    // again.
    if (!known.isUnanswered) message->caller.answer(kNoReply);
    else if (!known.responseMsg.empty()) Give(message, known.responseMsg);
    else AwaitRun(message, known.executionUid, kTimeToAnswer);
}

// The message is stored first, which refuses it when it comes again.
void OfficialAccounts::Reply(const MessagePtr& message) {
    const WeiXinOfficialAccount& account = message->account.settings;
    const std::string& kind = account.msgType;
    if (!account.enableReplyMsg) {
        Store(*message, "");
        message->caller.answer(kNoReply);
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
        message->caller.answer("");
    }
}

// Sends a notice, stays silent for an event, or starts a run and waits for it. Receive holds the
// lock on the sender meanwhile, so no other message of his starts a run between the check for a
// thinking agent and the storing of the row.
void OfficialAccounts::ReplyByWorkflow(const MessagePtr& message) {
    const auto workflow = services_.workflows.GetWorkflow(message->account.settings.workflowId);
    const auto say = [&](const std::string& notice) {
        Store(*message, notice);
        Send(*message, TextReply(notice));
    };
    if (!workflow || workflow->project != message->account.project || !workflow->enabled) {
        if (message->row.msgType != "event") return say(services_.texts("notice_command_not_enable"));
        Store(*message, "");
        return message->caller.answer(kNoReply);
    }
    // An event without text isn't held up by a thinking agent. The database is asked last, only
    // when the workflow has an agent.
    if (!message->row.receiveMsg.empty() && services_.agents.AreIn(*workflow) && IsAgentThinking(*message))
        return say(services_.texts("notice_agent_thinking_wait"));
    // CreateExecution calls this with the uid of the new run, so a row marked as unanswered has a
    // run that Repeat can await.
    const auto store = [&](storage::Connection& connection, const std::string& started) {
        WeiXinOfficialAccountMsg row = message->row;
        row.executionUid = started;
        row.isUnanswered = true;
        connection.Insert(row);
    };
    const std::string uid = services_.runs.CreateExecution({.kind = runs::StartKind::Outside,
                                                            .workflow = runs::StoredWorkflow(*workflow),
                                                            .data = message->row.receiveMsg,
                                                            .executor = message->row.fromUserName,
                                                            .extraWrite = store,
                                                            .ifUnclear = runs::IfUnclear::KeepIt});
    // No run was started. The row is stored as answered before the throw, which Receive turns into
    // "success", so a repeated delivery doesn't try again.
    if (uid.empty()) {
        Store(*message, "");
        base::ThrowInvalid(fmt::format("{} is running already", workflow->name));
    }
    AwaitRun(message, uid, kTimeToAnswer);
}

// Whether an agent has yet to answer what this person has written last.
bool OfficialAccounts::IsAgentThinking(const Message& message) {
    const std::string& project = message.account.project;
    // The present message isn't stored yet, so this is an earlier one. Rows without a run are
    // skipped: if "A" started a run and "B" got the notice to wait, "C" is still measured by the
    // run of "A".
    const auto last = services_.databases.OfProject(project).Read([&](storage::Connection& connection) {
        return connection.Find<WeiXinOfficialAccountMsg>(
            "where from_user_name=? and appid=? and execution_uid<>'' and receive_msg<>'' order by id desc limit 1",
            message.row.fromUserName, message.row.appid);
    });
    return last && services_.agents.AreThinking(project, last->executionUid);
}

// `patience` counts from the first delivery.
void OfficialAccounts::AwaitRun(const MessagePtr& message, const std::string& uid, std::chrono::milliseconds patience) {
    // On a third delivery 10 s after the first, a patience of 14 s leaves 4 s. Rounding up keeps
    // the wait from ending just before its time, and a time already past gives 0.
    const auto left = std::chrono::ceil<std::chrono::milliseconds>(message->firstAt + patience - base::SteadyNow());
    services_.runs.Await(
        message->account.project, uid, std::max(left, 0ms), [this, message](const runs::Result& result) {
            // The reply reads the database and may be slow, so it moves to a worker. The result is
            // copied, since the reference needn't outlive this callback.
            workers_.Post([this, message, result] { ReplyByRun(message, AnsweredBy(*message, result)); });
        });
}

// A run that has answered goes on, and the person needn't wait for its end.
runs::Result OfficialAccounts::AnsweredBy(const Message& message, runs::Result result) {
    // A late result gets the output that its run has stored so far, so the person reads that
    // instead of a notice of failure. Without any output it stays as it is.
    if (!result.IsLate()) return result;
    const auto run = services_.runs.Reader().GetExecutionById(message.account.project, result.uid);
    if (!run || run->execution.workflowOutput.empty()) return result;
    return {
        .uid = result.uid, .status = runs::ToStatus(run->execution.status), .output = run->execution.workflowOutput};
}

// What the person reads; "" when nobody waits for an answer.
std::string OfficialAccounts::ReplyOf(const Message& message, const runs::Result& result) {
    // Of a "fast" run that has ended between two deliveries, nothing else is left.
    if (result.IsLate())
        if (const auto known = FindStored(message); known && !known->responseMsg.empty()) return known->responseMsg;
    // Output counts even when the run has failed. If the run can't be loaded, its output is given
    // as it stands.
    if (!result.IsLate() && !result.output.empty()) {
        const runs::RunPtr run = services_.runs.Reader().Load(message.account.project, result.uid);
        return run ? WithoutModelsMarkup(services_.runs.Reader(), *run, result.output) : result.output;
    }
    const bool has_failed = result.IsLate() || result.status != runs::Status::Done;
    // Such as the news of a new follower.
    const bool is_event = message.row.msgType == "event";
    return has_failed && !is_event ? services_.texts("notice_run_failed") : "";
}

void OfficialAccounts::ReplyByRun(const MessagePtr& message, const runs::Result& result) {
    if (result.IsUnclear()) return LeaveOpen(message);
    const std::string reply = ReplyOf(*message, result);
    const bool is_over = base::SteadyNow() >= message->firstAt + kTimeToRepeat;
    // A run that ends 4.7 s after the first delivery is past the 4.5 s of that one, so its answer
    // is kept and the second delivery gives it. A run still going at 14 s is given up by the third
    // delivery, which came at about 10 s and is still heard; the earlier ones wait on to 15 s,
    // when is_over lets them through to Give. An empty reply needs nobody to hear it and goes
    // there at once.
    if (!reply.empty() && !message->IsHeard() && !is_over) {
        // The next delivery gets it, or hears that there is none.
        if (result.IsLate()) return AwaitRun(message, result.uid, kTimeToRepeat);
        KeepReply(*message, reply);
        return LeaveOpen(message);
    }
    // No later answer reaches him.
    if (Give(message, reply) && result.IsLate()) {
        // Only a delivery that has claimed the answer comes here, so those that lose the claim
        // don't stop the run again.
        base::log::Warning("weixin-official-account {} execute timeout, stop it", result.uid);
        services_.runs.StopExecution(message->account.project, result.uid, runs::RunSignal::kCallerLeft);
    }
}

// WeChat gets no answer, in 5 s or until the connection ends with the server. Then it sends the message again.
void OfficialAccounts::LeaveOpen(const MessagePtr& message) {
    // Nobody listens any more, so this answer only closes the request. Otherwise the timer closes
    // it, 15 s after this delivery and long after WeChat has stopped waiting.
    if (message->caller.hasLeft()) return message->caller.answer(kNoReply);
    timers_.At(message->receivedAt + kTimeToRepeat, [message] { message->caller.answer(kNoReply); });
}

// False when another delivery of the message has got its answer.
bool OfficialAccounts::Give(const MessagePtr& message, const std::string& reply) {
    // Claimed before it is sent, since several deliveries may wait for the same run. An empty
    // reply is claimed too, which marks the row as answered, so repeats get "success".
    const bool is_first = ClaimAnswer(*message, reply);
    if (!is_first || reply.empty()) message->caller.answer(kNoReply);
    else Send(*message, TextReply(reply));
    return is_first;
}

// Leaves is_unanswered set, so that the next delivery can still claim the answer, and touches no
// row already claimed. If storing fails, that delivery finds no response and awaits the run
// itself.
void OfficialAccounts::KeepReply(const Message& message, const std::string& reply) try {
    services_.databases.OfProject(message.account.project).Write([&](storage::Connection& connection) {
        connection.Update<WeiXinOfficialAccountMsg>("response_msg=? where appid=? and msgid=? and is_unanswered=?",
                                                    reply, message.row.appid, message.row.msgid, true);
    });
} catch (const base::Error& error) {
    base::log::Error("the answer to {} isn't stored: {}", message.row.msgid, error.what());
}

// One delivery of a message gets the answer of its run.
bool OfficialAccounts::ClaimAnswer(const Message& message, const std::string& response) try {
    return services_.databases.OfProject(message.account.project).Write([&](storage::Connection& connection) {
        // The condition on is_unanswered makes the database choose: the first update changes the
        // row and clears the mark, a second one finds none and gives false.
        return connection.Update<WeiXinOfficialAccountMsg>(
                   "response_msg=?, is_unanswered=? where appid=? and msgid=? and is_unanswered=?", response, false,
                   message.row.appid, message.row.msgid, true) > 0;
    });
} catch (const base::Error& error) {
    base::log::Error("the answer to {} isn't stored: {}", message.row.msgid, error.what());
    // Without the database nobody knows who was first; this delivery then answers rather than
    // none.
    return true;
}

// The first answer counts. A picture that comes too late for this message is there for the next one.
void OfficialAccounts::ReplyByImage(const MessagePtr& message) {
    const base::SteadyTime deadline = message->receivedAt + kTimeToUpload;
    // Set before the work is posted, so time spent in the workers' queue counts too. At 4 s it
    // leaves a second of WeChat's five.
    const auto timer = timers_.At(deadline, [message] { message->caller.answer(kNoReply); });
    workers_.Post([this, message, deadline, timer] {
        try {
            const std::string id = GetImageId(message->account);
            if (base::SteadyNow() >= deadline) return;
            Send(*message, XmlElement("MsgType", "image") + "<Image>" + XmlElement("MediaId", id) + "</Image>");
            timers_.Cancel(timer);
            // Reply has stored the row with an empty response; it is filled in only for a picture
            // sent in time.
            StoreResponse(*message, message->account.settings.image);
        } catch (const base::Error& error) {
            base::log::Error("GetImageId error:{}", error.what());
            message->caller.answer(kNoReply);
        }
    });
}

std::string OfficialAccounts::GetImageId(const Account& account) {
    const WeiXinOfficialAccount& settings = account.settings;
    const base::NamedFile picture = services_.files.Find(account.project, settings.image);
    // A picture that is replaced has another time of change and so another key, and is uploaded
    // anew.
    const std::string key =
        fmt::format("wx_official_account_imageid#{}#{}#{}#{}", settings.appid, account.project,
                    base::MD5(settings.image), picture.content.changedAt.time_since_epoch().count());
    if (const auto known = services_.cache.GetCacheValueString(key)) return *known;
    const std::string id =
        api_.UploadTmpFile({settings.appid, settings.appSecret}, "image", picture.name, picture.content);
    // In seconds: 71 h are 255600, an hour less than WeChat keeps the picture, so the cached id
    // ends before its picture does.
    services_.cache.SetCacheValue(key, id, kKeepImage.count());
    return id;
}

void OfficialAccounts::Send(const Message& message, const std::string& elements) const {
    const std::string xml = "<xml>" + XmlElement("ToUserName", message.row.fromUserName) +
                            XmlElement("FromUserName", message.row.toUserName) +
                            XmlElement("CreateTime", std::to_string(SecondsNow())) + elements + "</xml>";
    message.caller.answer(message.isEncrypted ? message.account.Cipher().Encrypt(xml) : xml);
}

// Inserts and never updates, so a message already stored raises DuplicateKey, which Receive
// handles. isUnanswered stays false, as only a run's row is written with it set.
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
    // Unchanged parameters pass without a look at the workflow, so other changes to the credential
    // don't fail because it is gone.
    if (before && before->parameters == after->parameters) return;
    const WeiXinOfficialAccount account = SettingsOf(*after);
    // Without a positive id there is no workflow to check. Any other is checked whatever msgType
    // says.
    if (account.workflowId > 0 &&
        connection.Count<workflows::Workflow>("where id=? and project=?", account.workflowId, after->project) == 0)
        base::ThrowInvalid("the workflow must be one of this project");
}

}  // namespace chat
