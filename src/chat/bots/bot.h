#pragma once

#include <cstdint>
#include <filesystem>
#include <string>
#include <string_view>
#include <vector>

#include "accounts/credentials/parameters.h"
#include "base/time.h"

namespace chat {

// How a bot answers the commands that every bot knows, such as "/help".
struct BotHelp {
    bool enableBuiltinCmd = false;
    std::string helpCmdTip;
    std::string manCmdUnderlineTip;   // at the end of what "/man" answers
    std::string listCmdUnderlineTip;  // and "/list"

    static constexpr json::Keys kJsonKeys = json::Keys::Snake;
};
BOOST_DESCRIBE_STRUCT(BotHelp, (), (enableBuiltinCmd, helpCmdTip, manCmdUnderlineTip, listCmdUnderlineTip))

// A bot of a project, as its credential describes it.
struct Bot {
    std::int64_t credentialId = 0;
    std::string project;
    // By which rows and locks name it. It depends on the secret: who only knows the account has another bot.
    std::string id;
    json::Object credential;  // its parameters, checked
    std::string parameters;   // the same as they are stored, which tells whether they have changed

    // What the credential says, in the record of its platform.
    template <json::Record T>
    T As() const {
        return accounts::ReadParameters<T>(credential);
    }
    BotHelp Help() const { return As<BotHelp>(); }
};

// `Bot::id` where the account has a name that anybody may know.
std::string BotIdOf(const std::string& account, const std::string& secret);

// Where an answer goes: a person's chat with a bot, or a group in which both are.
struct Chat {
    Bot bot;
    std::string id;       // as the platform names it
    std::string replyTo;  // what the platform wants to know of the message that is answered; "": nothing
    bool isGroup = false;
    std::string greeting = {};  // by which somebody is greeted who has opened the chat, at WeCom's customer service
};

// What somebody has written to a bot.
struct ChatMessage {
    std::string id;  // the same when the platform delivers it again
    Chat chat;
    std::string sender;  // the person's id
    std::string senderName;
    std::string text;           // "" of a picture, a file and the like; of a place its address, or its coordinates
    std::string caption = {};   // what is written beside these, at Telegram
    std::string upload = {};    // the id under which the server keeps a picture, at WeCom's customer service
    std::string album = {};     // of pictures that were sent together: each is a message, and all have the same one
    bool mayHaveMore = false;   // a picture behind which others may follow: for agents they are one question
    bool saysNothing = false;   // a sticker, or the news that somebody has joined or come: nobody answers it
    std::string_view unread{};  // what the bot, or its agent, can't take of it: the key of a text that says so
    base::Time sentAt;          // {}: it is never too old
    std::int64_t date = 0;      // the same as the platform counts it
    std::int64_t updateId = 0;  // at Telegram
    bool wantsAnswer = false;   // it was written in private or to this very bot: its sender is never left in silence
    bool isMenuClick = false;   // it can only name a command that every bot knows
    std::string data;           // the whole message as JSON, with which its workflow is started

    const std::string& Words() const { return text.empty() ? caption : text; }
    // Such as a voice note: agents can take nothing of it.
    bool IsUnread() const { return !unread.empty() && Words().empty(); }
};

// What agents can't take of a message of this kind at WeCom and WeChat, as `ChatMessage::unread`.
std::string_view UnreadIn(std::string_view kind);

// A conversation belongs to the person who writes, in the chat where he writes: what he says in private stays out of
// groups. Whatever is kept for him there is found by this.
std::string ConversationOf(const ChatMessage& message);
// Where it is kept by workflows that those of the bot call: they may serve other bots, too, which hear nothing of it.
std::string PlaceBehind(std::string_view platform, const Bot& bot);
// Within the project's folder: where agents work for whoever has sent the message, in the bot's own workflows and in
// those that they call.
std::vector<std::filesystem::path> ChatFoldersOf(std::string_view platform, const ChatMessage& message);

}  // namespace chat
