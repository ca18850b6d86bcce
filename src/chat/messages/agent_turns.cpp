/*
 * Decides when a waiting run's question is complete and its agent free, keeping no state of its
 * own but asking the message log and the agents anew.
 */
#include "chat/messages/agent_turns.h"

#include <algorithm>

#include "chat/bots/asked_agents.h"
#include "chat/bots/platform.h"
#include "runs/records/execution.h"

namespace chat {
namespace {

using namespace std::chrono_literals;

// So long after a picture the next one of an album may come.
constexpr auto kBetweenPictures = 2s;
constexpr auto kLookAgain = 500ms;

}  // namespace

std::string AgentTurns::FindBusy(const std::string& project, const TelegramMsg& message) {
    for (std::string& run : log_.RunsBefore(project, message))
        if (agents_.AreThinking(project, run)) return std::move(run);
    return "";
}

std::vector<TelegramMsg> AgentTurns::QuestionOf(const runs::Execution& run) {
    return log_.QuestionOf(run.project, run.firstUid.empty() ? run.uid : run.firstUid);
}

base::Time AgentTurns::NextLook(const Platform& platform, const Bot& bot, const runs::Execution& run) {
    const std::vector<TelegramMsg> question = QuestionOf(run);
    // The first message stands for the whole question: once it takes no more, there is nothing to
    // wait for.
    if (question.empty() || !question.front().takesMore) return {};
    const base::Time now = base::Now();
    base::Time next;
    // A picture from 10.0s puts the next look at 12.0s. With several, the latest counts.
    for (const TelegramMsg& each : question)
        if (!each.msg.empty() && platform.Read(bot, json::To<json::Object>(json::Parse(each.msg))).mayHaveMore)
            next = std::max(next, each.createAt + kBetweenPictures);
    if (next > now) return next;
    if (!FindBusy(run.project, question.front()).empty()) return now + kLookAgain;
    // Reached only when no picture is awaited and no earlier run is busy. Closing sooner would
    // shut out what he still writes.
    log_.Close(run.project, question.front().executionUid);
    return {};
}

}  // namespace chat
