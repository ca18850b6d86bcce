/*
 * Writes a text to a group through the webhook of a robot, for DingTalk, Feishu and WeCom. The
 * shared Run checks the content, has it cut into pieces of at most MaxText bytes and passes them
 * one by one to the platform's Send. The derived classes supply that limit, the credential kind
 * and the shape of the request. Mentions are held back until the last piece, so a long text calls
 * people once. Failures go through Unsent, which decides between waiting and giving up.
 */
#include <fmt/format.h>

#include <algorithm>

#include "accounts/accounts.h"
#include "accounts/credentials/credentials.h"
#include "base/text/values.h"
#include "chat/bots/long_texts.h"
#include "chat/bundle.h"
#include "chat/messages/run_chats.h"
#include "chat/platforms/dingtalk.h"
#include "chat/platforms/feishu.h"
#include "chat/platforms/wecom.h"
#include "http/client/client.h"
#include "nodes/chat/sending_node.h"
#include "nodes/nodes.h"

namespace nodes {
namespace {

// DingTalk and Feishu compare the whole chat_id with this; for WeCom it is one entry among the
// mentioned members.
constexpr std::string_view kEverybody = "@all";

// What a robot's credential holds. Only the address is checked for being there; the WeCom node
// makes no use of the secret.
struct Robot {
    std::string webhookUrl;
    std::string secret;

    // Ties the member names to snake case in the stored JSON, so webhookUrl is read from
    // webhook_url.
    static constexpr json::Keys kJsonKeys = json::Keys::Snake;
};
// The JSON conversion finds the members through this description, so a new field has to be listed
// here as well.
BOOST_DESCRIBE_STRUCT(Robot, (), (webhookUrl, secret))

// Lets the robot of a group write to it.
class GroupMessage : public SendingNode {
public:
    engine::Outcome Run() final try {
        const std::string content = Settings().Text("content");
        // Trimming only serves the check. The text goes out with its spaces and line breaks as
        // written.
        if (base::Trim(content).empty()) {
            // A run that asks nothing may well end without a text, so blank content is then a
            // success with no output.
            if (chats_.AsksNothing(Execution())) return Done();
            return Fail("the message is empty", base::Because("empty").At("content"));
        }
        // Each piece overwrites this, so the node's output is the platform's answer to the last
        // piece, not a list of them.
        json::Object answer;
        SendText(
            content, [this](const std::string& text) { return chat::Split(text, MaxText()); },
            [&](const Piece& piece) { answer = Send(piece.text, piece.isLast); });
        return Done(std::move(answer));
    } catch (const storage::Unavailable&) {
        // Has to come before the general handler, or trouble with the storage would be reported as
        // a message that wasn't sent.
        throw;
    } catch (const base::Error& error) {
        Error(error.what());
        // There is no person to name as receiver here, hence the empty one.
        engine::Outcome outcome = Unsent(error, chats_, "");
        // An error without a more telling code is shown at the credential.
        if (outcome.reason.code == "other") outcome.reason.setting = "cred";
        return outcome;
    }

protected:
    GroupMessage(const engine::NodeSetup& setup, chat::RunChats& chats)
        : SendingNode(setup), chats_(chats), chat_(Settings().Trimmed("chat_id")) {}

    // The derived constructors call this while initializing robot_, when the base with its
    // settings is already complete. A credential without an address therefore stops the node
    // before Run.
    Robot Need(accounts::Credentials& credentials, const char* kind) const {
        auto robot =
            credentials.Need<Robot>(Execution().Record().project, kind, Settings().Integer("cred"), App().name);
        if (robot.webhookUrl.empty()) Refuse("webhook_url should be set", base::Because("empty").At("cred"));
        return robot;
    }
    // What the platform takes as one message, in bytes.
    virtual std::size_t MaxText() const = 0;
    // What the platform answers. Throws Error when it hasn't taken the message. Only the last one mentions people.
    virtual json::Object Send(const std::string& text, bool is_last) = 0;

    chat::RunChats& chats_;
    const std::string chat_;
};

class DingtalkMessage final : public GroupMessage {
public:
    DingtalkMessage(const engine::NodeSetup& setup, accounts::Credentials& credentials, http::Client& client,
                    chat::RunChats& chats)
        : GroupMessage(setup, chats),
          dingtalk_(client),
          robot_(Need(credentials, "dingtalk-bot")),
          is_markdown_(Settings().Text("msg_type") == "Markdown"),
          title_(Settings().Text("title")) {}

private:
    std::size_t MaxText() const override { return 20'000; }
    json::Object Send(const std::string& text, bool is_last) override {
        // With "@all" and a text in three pieces, isAtAll is false, false and then true. Single
        // users are never listed.
        const json::Object at{{"atUserIds", json::Array()}, {"isAtAll", is_last && chat_ == kEverybody}};
        // The msgtype has to name the member that carries the content. Markdown also takes a
        // title, so an empty setting gets a default one; plain text ignores the title.
        const json::Object message =
            is_markdown_ ? json::Object{{"at", at},
                                        {"markdown",
                                         json::Object{{"title", title_.empty() ? "quenrift" : title_}, {"text", text}}},
                                        {"msgtype", "markdown"}}
                         : json::Object{{"at", at}, {"text", json::Object{{"content", text}}}, {"msgtype", "text"}};
        return dingtalk_.PostToGroup(robot_.webhookUrl, robot_.secret, message, StopToken());
    }

    chat::Dingtalk dingtalk_;
    const Robot robot_;
    const bool is_markdown_;
    const std::string title_;
};

// Sends plain text only, and leaves it to the platform class to put a mention of everybody into
// the request.
class FeishuMessage final : public GroupMessage {
public:
    FeishuMessage(const engine::NodeSetup& setup, accounts::Credentials& credentials, http::Client& client,
                  chat::RunChats& chats)
        : GroupMessage(setup, chats), feishu_(client), robot_(Need(credentials, "feishu-bot")) {}

private:
    std::size_t MaxText() const override { return 18'000; }  // its requests have 20 KB at most
    json::Object Send(const std::string& text, bool is_last) override {
        return feishu_.SendText(robot_.webhookUrl, robot_.secret, text, is_last && chat_ == kEverybody, StopToken());
    }

    chat::Feishu feishu_;
    const Robot robot_;
};

// Mentions travel in two ways: as a list beside the content, and as marks within the text for
// Markdown.
class WecomMessage final : public GroupMessage {
public:
    WecomMessage(const engine::NodeSetup& setup, accounts::Credentials& credentials, http::Client& client,
                 chat::RunChats& chats)
        : GroupMessage(setup, chats),
          wecom_(client),
          robot_(Need(credentials, "wechat-work-bot")),
          kind_(Settings().Text("msg_type")) {
        const std::string members = Settings().Trimmed("mentioned_list");
        // Cuts the list at each bar. For "ann|@all", the first round finds the bar at 3 and takes
        // "ann"; the second begins at 4, finds none and takes the rest, which ends the loop. The
        // marks are then "\n<@ann><@all>": the line break comes only before the first, and an
        // empty part adds no mark.
        for (std::size_t begin = 0, end = 0; end != members.npos; begin = end + 1) {
            end = members.find('|', begin);
            const std::string member = members.substr(begin, end - begin);
            mentioned_.emplace_back(member);
            if (!member.empty())
                marks_ += fmt::format("{}<@{}>", marks_.empty() ? "\n" : "", member == kEverybody ? "all" : member);
        }
    }

private:
    // The marks are added after the cutting, so Markdown pieces leave room for them. The 13 bytes
    // of "\n<@ann><@all>" bring the limit to 4083. The min keeps the subtraction from wrapping
    // round and leaves at least 2048 bytes for a piece.
    std::size_t MaxText() const override { return kind_ == "text" ? 2048 : 4096 - std::min(marks_.size(), 2048UL); }
    json::Object Send(const std::string& written, bool is_last) override {
        // The kind also becomes a member name of the request below, so anything else is refused
        // before it is sent. Thrown from here, the error passes through Run's handler like a
        // failed sending.
        if (kind_ != "text" && kind_ != "markdown") base::ThrowInternal(" invalid message type");
        const std::string text = is_last && kind_ == "markdown" ? written + marks_ : written;
        // The content sits under a member named after its type, "text" or "markdown". Pieces
        // before the last carry an empty list of mentions.
        return wecom_.PostToGroup(
            robot_.webhookUrl,
            {{"chatid", chat_},
             {"msgtype", kind_},
             {kind_, json::Object{{"content", text}, {"mentioned_list", is_last ? mentioned_ : json::Array()}}}},
            StopToken());
    }

    chat::Wecom wecom_;
    const Robot robot_;
    // Decides the size limit, the member name and whether the marks are appended, so it mustn't
    // change between cutting and sending.
    const std::string kind_;
    json::Array mentioned_;
    std::string marks_;  // the same in Markdown, where the list has no effect
};

}  // namespace

// These names are what a workflow's nodes refer to. They differ from the credential kinds that the
// constructors ask for.
void AddGroupMessage(engine::Factory& factory, const Services& services) {
    factory.Add<DingtalkMessage>("send-dingtalk-bot-group-msg", services.accounts.credentials, services.client,
                                 services.chat.runChats);
    factory.Add<FeishuMessage>("send-feishu-bot-msg", services.accounts.credentials, services.client,
                               services.chat.runChats);
    factory.Add<WecomMessage>("send-wechat-work-bot-msg", services.accounts.credentials, services.client,
                              services.chat.runChats);
}

}  // namespace nodes
