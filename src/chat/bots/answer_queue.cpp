/*
 * Runs answers on shared worker threads while limiting how many each bot has under way. Answer
 * queues the work under the bot's id and calls BeginAnswer, which posts the oldest waiting one if
 * a slot is free. Each finished answer calls BeginAnswer again, so the queue drains itself. Work
 * given to Later skips queue and limit.
 */
#include "chat/bots/answer_queue.h"

#include <exception>

#include "base/log/log.h"
#include "chat/bots/bot.h"

namespace chat {
namespace {

constexpr int kMaxAnswers = 4;  // at once, of one bot

// Keeps exceptions from leaving the work; otherwise BeginAnswer would never give back the slot in
// `running`.
std::function<void()> Logged(std::string what, std::function<void()> work) {
    return [what = std::move(what), work = std::move(work)] {
        try {
            work();
        } catch (const std::exception& error) {
            base::log::Error("can't {}: {}", what, error.what());
        }
    };
}

}  // namespace

void AnswerQueue::Answer(const Bot& bot, std::string what, std::function<void()> work) {
    {
        const std::lock_guard lock(mutex_);
        answers_of_[bot.id].waiting.push_back(Logged(std::move(what), std::move(work)));
    }
    BeginAnswer(bot.id);
}

void AnswerQueue::Later(std::string what, std::function<void()> work) {
    workers_.Post(Logged(std::move(what), std::move(work)));
}

void AnswerQueue::BeginAnswer(const std::string& bot_id) {
    std::function<void()> work;
    {
        const std::lock_guard lock(mutex_);
        const auto found = answers_of_.find(bot_id);
        if (found == answers_of_.end()) return;
        Answers& answers = found->second;
        if (answers.waiting.empty() && answers.running == 0) {
            // Idle bots are dropped so that the map doesn't grow. A running answer keeps its
            // entry, on which the at() below relies.
            answers_of_.erase(found);
            return;
        }
        // Of five answers queued at once, four start and the fifth returns here; it starts when
        // one of the four ends.
        if (answers.waiting.empty() || answers.running == kMaxAnswers) return;
        work = std::move(answers.waiting.front());
        answers.waiting.pop_front();
        ++answers.running;
    }
    workers_.Post([this, bot_id, work = std::move(work)] {
        work();
        {
            const std::lock_guard lock(mutex_);
            --answers_of_.at(bot_id).running;
        }
        BeginAnswer(bot_id);
    });
}

}  // namespace chat
