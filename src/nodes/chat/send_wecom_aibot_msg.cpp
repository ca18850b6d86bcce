/*
 * Sends a text to one person through an AI bot of WeCom. Run first settles who that is, from the
 * message that started the run or else from its trigger data, and then sends the text piece by
 * piece. An answer is noted once the pieces are out, and a failed sending is left to Unsent, which
 * may wait and try again.
 */
#include "chat/bots/bots.h"
#include "chat/bundle.h"
#include "chat/messages/run_chats.h"
#include "nodes/chat/sending_node.h"
#include "nodes/nodes.h"
#include "storage/database.h"

namespace nodes {
namespace {

// Writes to whoever has started the run with a message to an AI bot of WeCom. After a crash it does so again: a second
// message is better than none.
class SendWecomAibotMsg final : public SendingNode {
public:
    SendWecomAibotMsg(const engine::NodeSetup& setup, chat::Bundle& chat)
        : SendingNode(setup), chat_(chat), platform_(*chat.bots.OfCredential("wecom-aibot")) {}

    engine::Outcome Run() override {
        // This check and Receiver stand outside the try block: their errors are no failures of
        // sending, so Unsent doesn't get to retry them.
        if (Settings().Trimmed("content").empty())
            Refuse("there is nothing to send", base::Because("empty").At("content"));
        const chat::Chat receiver = Receiver();
        try {
            SendText(
                Settings().Text("content"), [this](const std::string& text) { return platform_.PiecesOf(text); },
                [&](const Piece& piece) { platform_.SayPiece(receiver, "", piece.text, StopToken()); });
            chat_.runChats.NoteAnswer(Execution(), receiver.id);
            return Done(json::Object{{"result", "ok"}, {"chatId", receiver.id}});
        } catch (const storage::Unavailable&) {
            throw;  // the engine repeats the step
        } catch (const base::Error& error) {
            return Unsent(error, chat_.runChats, receiver.id);
        }
    }

private:
    chat::Chat Receiver() const {
        const runs::Execution& run = Execution().Record();
        const std::int64_t chosen = Settings().Integer("cred");
        const auto origin = chat_.runChats.OriginOf(Execution());
        // Platforms are compared by address, so this holds only if the message came through the
        // very platform object this node uses.
        const bool is_answer = origin && &origin->platform == &platform_;
        // Zero or less means that no credential was chosen: the bot that got the message answers
        // in the same chat.
        if (is_answer && chosen <= 0) return origin->message.chat;
        const chat::Bot bot = chat_.bots.Need(platform_, run.project, chosen, App().name);
        if (is_answer && bot.id == origin->message.chat.bot.id) return origin->message.chat;
        // A different bot was chosen, so the original chat doesn't fit it. It writes to the sender
        // instead.
        if (is_answer) return {bot, origin->message.sender, ""};
        if (run.triggerData.empty()) base::ThrowInternal("trigger_data is empty");
        const json::Value data = json::Parse(run.triggerData);
        // The run began elsewhere, so its data is read as if it were a message to this bot. Data
        // that is no object is read as an empty one.
        return {bot, platform_.Read(bot, data.is_object() ? data.get_object() : json::Object()).sender, ""};
    }

    chat::Bundle& chat_;
    chat::Platform& platform_;
};

}  // namespace

void AddSendWecomAibotMsg(engine::Factory& factory, const Services& services) {
    factory.Add<SendWecomAibotMsg>("send-wecom-aibot-msg", services.chat);
}

}  // namespace nodes
