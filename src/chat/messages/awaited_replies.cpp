#include "chat/messages/awaited_replies.h"

#include <algorithm>
#include <utility>

#include "base/uid.h"
#include "chat/commands/words.h"

namespace chat {
namespace {

using namespace std::chrono_literals;

constexpr const char* kSame = "where cred_hash=? and receiver=? order by own_run='', id";
// Sooner nobody has read a question.
constexpr auto kReading = 300ms;
// Of two commands that are given at once, as a platform counts it.
constexpr auto kAtOnce = 1s;

runs::InstanceKey KeyOf(const WaitForReplyAppInst& row) {
    return {row.project, row.executionUid, row.nodeId, row.index, row.loopIndex};
}

bool HasSameNode(const WaitForReplyAppInst& one, const WaitForReplyAppInst& other) {
    return one.executionUid == other.executionUid && one.nodeId == other.nodeId && one.index == other.index &&
           one.loopIndex == other.loopIndex;
}

// Removes a row, and wakes the node whose turn has come. This transaction may have locked other runs, so the signal is
// carried to that node's later.
bool RemoveRow(storage::Connection& connection, const WaitForReplyAppInst& row) {
    if (connection.Delete<WaitForReplyAppInst>("where id=?", row.id) == 0) return false;
    if (const auto next = connection.Find<WaitForReplyAppInst>(kSame, row.credHash, row.receiver)) {
        runs::RunSignal wake = runs::RunSignal::For(KeyOf(*next), runs::RunSignal::kWake);
        connection.Insert(wake);
    }
    return true;
}

std::string_view WordOf(const WaitForReplyAppInst& row) {
    const std::vector<std::string_view> words = WordsOf(row.command);
    return words.empty() ? "" : CommandWord(words.front());
}

// Whoever gives one command twice at once, with different things, means both. The second one may have come late.
bool AreBothMeant(const WaitForReplyAppInst& asked, const WaitForReplyAppInst& next) {
    return WordOf(asked) == WordOf(next) && (next.givenAt - asked.givenAt <= kAtOnce ||
                                             asked.updateAt + kReading >= base::SnowflakeUidToTime(next.ownRun));
}

// Whether the person who was asked by one node has given the command that has led to the other one instead of an
// answer. What isn't written as a command would have been one.
bool HasTurnedAway(const WaitForReplyAppInst& asked, const WaitForReplyAppInst& next) {
    const base::Time begun = base::SnowflakeUidToTime(next.ownRun);
    if (asked.ownRun.empty() || next.command.empty() || base::SnowflakeUidToTime(asked.ownRun) > begun) return false;
    if (asked.ownRun == next.ownRun) return false;
    if (asked.command == next.command) return true;
    return !asked.isQueued && IsWrittenAsCommand(WordOf(next)) && asked.updateAt < begun && !AreBothMeant(asked, next);
}

// The node has stopped waiting in the meantime.
class TooLate : public base::Error {
public:
    TooLate() : base::Error(base::codes::kInternal, "the reply is too late") {}
};

}  // namespace

std::vector<WaitForReplyAppInst> AwaitedReplies::Waiting(const std::string& bot_id, const std::string& receiver) {
    std::vector<WaitForReplyAppInst> rows;
    for (storage::Database* database : databases_.All())
        std::ranges::move(database->Read([&](storage::Connection& connection) {
            return connection.Select<WaitForReplyAppInst>(kSame, bot_id, receiver);
        }),
                          std::back_inserter(rows));
    std::ranges::stable_sort(
        rows, {}, [](const WaitForReplyAppInst& row) { return std::pair(row.ownRun.empty(), row.createAt); });
    return rows;
}

bool AwaitedReplies::HasEnded(const WaitForReplyAppInst& row) {
    const auto run = runs_.Reader().GetExecutionById(row.project, row.executionUid);
    return !run || runs::IsFinal(runs::ToStatus(run->execution.status));
}

void AwaitedReplies::Remove(const WaitForReplyAppInst& row) {
    databases_.OfProject(row.project).Write([&](storage::Connection& connection) { RemoveRow(connection, row); });
}

AwaitedReplies::Turn AwaitedReplies::TurnOf(const WaitForReplyAppInst& row) {
    const std::vector<WaitForReplyAppInst> rows = Waiting(row.credHash, row.receiver);
    const auto own = std::ranges::find_if(rows, [&](const auto& each) { return HasSameNode(each, row); });
    if (own == rows.end()) return Turn::NotStored;
    bool is_next = !own->isQueued;
    bool has_earlier = false;
    bool has_open = false;
    for (auto each = rows.begin(); each != rows.end(); ++each) {
        // What others ask him keeps no question of his own waiting. One behind this one may have been asked before it.
        if (each == own || (each->ownRun.empty() && !own->ownRun.empty())) continue;
        if (each > own && (each->isQueued || !own->isQueued)) continue;
        if (HasEnded(*each)) {
            Remove(*each);
        } else if (HasTurnedAway(*each, *own)) {
            Dismiss(*each);
            is_next = true;
        } else {
            (each->isQueued ? has_earlier : has_open) = true;
        }
    }
    const bool is_queued = has_open || (has_earlier && !is_next);
    if (own->isQueued != is_queued)
        databases_.OfProject(row.project).Write([&](storage::Connection& connection) {
            connection.Update<WaitForReplyAppInst>("is_queued=? where id=?", is_queued, own->id);
        });
    return is_queued ? Turn::Later : Turn::Now;
}

// He may have answered in the meantime.
void AwaitedReplies::Dismiss(const WaitForReplyAppInst& row) {
    databases_.OfProject(row.project).Write([&](storage::Connection& connection) {
        if (connection.Delete<WaitForReplyAppInst>("where id=?", row.id) > 0) Withdraw(connection, row);
    });
}

// This transaction may have locked another run, so the signal is carried there later.
void AwaitedReplies::Withdraw(storage::Connection& connection, const WaitForReplyAppInst& row) {
    runs::RunSignal stop{.project = row.project,
                         .uid = row.ownRun,
                         .kind = std::string(runs::RunSignal::kStop),
                         .data = std::string(kTurnedAway)};
    connection.Insert(stop);
}

void AwaitedReplies::AddWaitForReplyAppInst(storage::Connection& connection, WaitForReplyAppInst row) {
    row.isQueued = connection.Find<WaitForReplyAppInst>(kSame, row.credHash, row.receiver).has_value();
    connection.Insert(row);
    runs_.Signal(connection, KeyOf(row));
}

void AwaitedReplies::Remove(storage::Connection& connection, const runs::InstanceKey& waiting) {
    for (const WaitForReplyAppInst& row :
         connection.Select<WaitForReplyAppInst>("where execution_uid=? and node_id=? and `index`=? and loop_index=?",
                                                waiting.executionUid, waiting.nodeId, waiting.index, waiting.loopIndex))
        RemoveRow(connection, row);
}

void AwaitedReplies::Wake(storage::Connection& connection, const std::string& run) {
    for (const WaitForReplyAppInst& row :
         connection.Select<WaitForReplyAppInst>("where execution_uid=? order by id", run))
        runs_.Signal(connection, KeyOf(row));
}

std::optional<WaitForReplyAppInst> AwaitedReplies::FindAsking(const std::string& bot_id, const std::string& receiver) {
    const std::vector<WaitForReplyAppInst> rows = Waiting(bot_id, receiver);
    // The one that he has read last.
    const WaitForReplyAppInst* asking = nullptr;
    for (const WaitForReplyAppInst& each : rows)
        if (!each.isQueued && (!asking || each.updateAt > asking->updateAt)) asking = &each;
    return asking ? std::optional(*asking) : std::nullopt;
}

bool AwaitedReplies::IsAsked(const ChatMessage& message) {
    const auto asking = FindAsking(message.chat.bot.id, ReceiverOf(message));
    return asking && !HasEnded(*asking);
}

bool AwaitedReplies::Deliver(const ChatMessage& message, const std::function<void(storage::Connection&)>& also) {
    const Chat& chat = message.chat;
    const std::string& reply = message.Words();
    if (reply.empty()) return false;  // a picture answers only by what is written beside it
    return Deliver(chat.bot.id, ReceiverOf(message), reply, also) ||
           (chat.isGroup && Deliver(chat.bot.id, chat.id, reply, also));
}

bool AwaitedReplies::Deliver(const std::string& bot_id, const std::string& receiver, const std::string& text,
                             const std::function<void(storage::Connection&)>& also) {
    while (const auto asking = FindAsking(bot_id, receiver)) {
        try {
            const auto verdict =
                runs_.Answer(asking->token, text, [&](storage::Connection& connection, const runs::InstanceKey&) {
                    if (!RemoveRow(connection, *asking)) throw TooLate();
                    also(connection);
                });
            if (verdict.answered == runs::Runs::Answered::Yes) return true;
        } catch (const TooLate&) {
            continue;
        }
        // Its run has ended without it.
        Remove(*asking);
    }
    return false;
}

}  // namespace chat
