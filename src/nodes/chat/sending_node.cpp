#include "nodes/chat/sending_node.h"

#include <fmt/format.h>

#include "chat/bots/long_texts.h"
#include "chat/messages/run_chats.h"
#include "chat/platforms/post.h"

namespace nodes {
namespace {

using namespace std::chrono_literals;

// Members of the output of a node that has yet to send something: what is left of a text, when the platform couldn't
// take it first, in milliseconds since 1970, and whether it was Unconfirmed.
constexpr std::string_view kText = "unsentText";
constexpr std::string_view kSince = "unsentSince";
constexpr std::string_view kIsRepeated = "unsentIsRepeated";

}  // namespace

SendingNode::SendingNode(const engine::NodeSetup& setup) : BaseApp(setup) {
    if (const auto text = Kept(kText)) left_ = text->as_string();
    is_repeated_ = Kept(kIsRepeated).has_value();
}

std::optional<json::Value> SendingNode::Kept(std::string_view key) const {
    return ReadRun([&](const runs::Run&) {
        const json::Object* const output = Instance().output ? Instance().output->if_object() : nullptr;
        const json::Value* const value = output ? output->if_contains(key) : nullptr;
        return value ? std::optional(*value) : std::nullopt;
    });
}

void SendingNode::SendText(const std::string& text,
                           const std::function<std::vector<std::string>(const std::string&)>& cut,
                           const std::function<void(const Piece&)>& send) {
    const std::vector<std::string> pieces = cut(left_.value_or(text));
    const bool is_cut = left_ || pieces.size() > 1;
    chat::SendPieces(
        pieces, [&](const std::string& piece) { SendOnce([&] {
                                                    send({piece, is_cut, &piece == &pieces.back()});
                                                }); },
        [this](const std::string& rest) {
            left_ = rest;
            if (!Execution().IsFast() && !Keep(json::Object{{kText, rest}}))
                throw storage::Unavailable("the run " + Execution().Uid() + " goes on elsewhere");
        });
}

void SendingNode::SendOnce(const std::function<void()>& send) {
    if (TakeRepeated()) chat::SendAgain(send);
    else send();
}

engine::Outcome SendingNode::Unsent(const base::Error& failure, chat::RunChats& chats, std::string_view receiver,
                                    json::Object left) const {
    const base::Time now = base::Now();
    const bool is_unconfirmed = chat::IsUnconfirmed(failure);
    const auto known = is_unconfirmed ? std::nullopt : Kept(kSince);
    const base::Time since = known ? base::Time(std::chrono::milliseconds(known->as_int64())) : now;
    const auto pause = chat::PauseAfter(failure, now - since);
    // Whoever tries a workflow out sees at once what is wrong.
    if (pause && !Execution().IsTest() && !StopToken().stop_requested()) {
        if (!known) Warn(fmt::format("the message has to wait for the platform: {}", failure.what()));
        if (left_) left[kText] = *left_;
        left[kSince] = since.time_since_epoch().count();
        if (is_unconfirmed) left[kIsRepeated] = true;
        // After a crash, a step with an outside effect is only repeated if it has a deadline.
        const bool is_outside = Node().type->effect == "outside";
        return Wait(std::move(left), is_outside ? since + 10min : base::Time()).AgainAt(now + *pause);
    }
    if (chat::MayHaveArrived(failure)) chats.NoteAnswer(Execution(), receiver);
    return Fail(failure.what(), base::ReasonOf(failure, base::Because("other").Quoting(failure.what())));
}

}  // namespace nodes
