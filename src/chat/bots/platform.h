#pragma once

#include <memory>
#include <stop_token>
#include <string>
#include <string_view>

#include "ai/models/bot_message.h"
#include "base/error.h"
#include "base/files/paths.h"
#include "base/json/json.h"
#include "chat/bots/bot.h"
#include "chat/bots/long_texts.h"

namespace agents {
class BotChat;
}

namespace chat {

class ChatTexts;
class MessageFlow;

// A message that its workflow can't take. Its sender gets a text, named by its key; what() is for the workflow's
// author.
class UnfitMessage final : public base::Error {
public:
    UnfitMessage(std::string_view notice, std::string message)
        : Error(base::codes::kInvalidParams, std::move(message)), notice_(notice) {}

    std::string_view Notice() const { return notice_; }

private:
    const std::string_view notice_;
};

// A chat platform on which people write to bots. What they write takes the same way everywhere (MessageFlow), and so do
// the answers of workflows and agents (RunChats); this says how a platform differs.
class Platform {
public:
    virtual ~Platform() = default;

    std::string_view key;         // in rows: "telegram"
    std::string_view trigger;     // the kind of node that starts with its messages
    std::string_view credential;  // the kind that describes its bots
    std::string_view name;        // as people know it

    // `Bot::id`, from the bot's credential.
    virtual std::string BotId(const Bot& bot) const = 0;

    // Receives what people write to the bot and hands it to the flow, until told to stop. It has a thread of its own,
    // in one process of the installation, and is called again after a pause when it returns or throws.
    virtual void Listen(const Bot& bot, MessageFlow& flow, const std::stop_token& stop) = 0;
    // False for a bot with a single workflow, which gets each message as it is and answers by nodes of its own: then
    // neither words nor agents answer.
    virtual bool HasCommands() const { return true; }
    // False for a bot whose platform calls this server.
    virtual bool IsListenedTo(const Bot& /*bot*/) const { return true; }
    // Whether files that people send lie in a folder of the project that has the name of `key` (ChatFiles::Download).
    virtual bool HasFolder() const { return true; }

    // Reads a message as the platform delivers it, which is also what runs keep as their trigger's data. Throws Error
    // for anything else.
    virtual ChatMessage Read(const Bot& bot, const json::Object& data) const = 0;
    // The same message as if its sender had written this text in it, and nothing else.
    virtual json::Object WithText(json::Object data, const std::string& text) const = 0;
    // The same message with this caption, where pictures are sent as an album.
    virtual json::Object WithCaption(json::Object data, const std::string& /*caption*/) const { return data; }
    // What a workflow with this command gets of the message. Its files are in the project's folder by then. Throws
    // UnfitMessage, and another Error when a file can't be fetched.
    virtual ai::BotAppResponseData Describe(const Bot& /*bot*/, const json::Object& /*data*/,
                                            const std::string& /*command*/) {
        return {};
    }
    // Whether a message without text can start a workflow.
    virtual bool TakesAnyKind() const { return true; }
    // Why agents can't deal with this message: the key of a text; "" if they can.
    virtual std::string_view RefusalOf(const ChatMessage& /*message*/) const { return {}; }
    // Whether this person may use a command of the project that is meant for these users of the server.
    virtual bool Permits(const std::string& /*project*/, const std::vector<std::string>& /*users*/,
                         const std::string& /*sender*/) const {
        return true;
    }
    // Whether the server knows this person as somebody who may write in the project.
    virtual bool IsMember(const std::string& /*project*/, const std::string& /*sender*/) const { return false; }

    // Cuts Markdown into what the platform takes as one message each. A piece stays as it is.
    virtual std::vector<std::string> PiecesOf(const std::string& markdown) const { return Split(markdown); }
    // Writes one of them to the chat. Only DingTalk shows the title: "" stands for the beginning of the text. These
    // throw Error when it isn't delivered, whose text holds neither an address nor a secret.
    virtual void SayPiece(const Chat& chat, const std::string& title, const std::string& piece,
                          const std::stop_token& stop) = 0;
    void Say(const Chat& chat, const std::string& title, const std::string& markdown, const std::stop_token& stop) {
        for (const std::string& piece : PiecesOf(markdown)) SayPiece(chat, title, piece, stop);
    }
    virtual void SendFile(const Chat& chat, const base::NamedFile& file) = 0;
    // Answers a command that every bot knows. The text is in the platform's own markup, which `Escape` protects; tips
    // are as their author has written them.
    virtual void Help(const ChatMessage& message, const std::string& title, const std::string& text) {
        Say(message.chat, title, text, {});
    }
    virtual std::string Escape(std::string_view text) const { return std::string(text); }
    // The way in which agents of a run talk to the chat in which the message has started it.
    virtual std::unique_ptr<agents::BotChat> Talk(const ChatMessage& message, const std::stop_token& stop);

    // A credential has another secret, and so its bot another id. Called before anybody listens to the new one: if it
    // is the same bot at its platform, what waits for messages to it follows.
    virtual void IdChanged(const Bot& /*before*/, const Bot& /*after*/) {}
    // After a change of the bot's credential: `before` is null for a new one, `after` for a deleted one. Somebody waits
    // for it, and sees what it throws.
    virtual void BotChanged(const Bot* /*before*/, const Bot* /*after*/) {}
    // After a change of its commands, or of its credential, which may be gone. Nobody waits.
    virtual void CommandsChanged(const Bot& /*bot*/) {}

protected:
    Platform(std::string_view key, std::string_view trigger, std::string_view credential, std::string_view name,
             const ChatTexts& texts)
        : key(key), trigger(trigger), credential(credential), name(name), texts_(texts) {}

    const ChatTexts& texts_;
};

}  // namespace chat
