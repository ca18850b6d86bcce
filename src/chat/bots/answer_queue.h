#pragma once

#include <deque>
#include <functional>
#include <map>
#include <mutex>
#include <string>

#include "base/workers.h"

namespace chat {

struct Bot;

// Does what must hold up no messages, on threads of its own. A failure is logged.
class AnswerQueue {
public:
    // An answer of a bot. Each bot gives only a few at once: while its platform is slow or wants to be left alone,
    // others still answer.
    void Answer(const Bot& bot, std::string what, std::function<void()> work);
    // Work that is no answer.
    void Later(std::string what, std::function<void()> work);
    // Waits for what is under way.
    void Stop() { workers_.Stop(); }

private:
    struct Answers {
        std::deque<std::function<void()>> waiting;
        int running = 0;
    };
    void BeginAnswer(const std::string& bot_id);

    std::mutex mutex_;  // guards `answers_of_`
    std::map<std::string, Answers> answers_of_;
    base::Workers workers_{"chat answers", 32};
};

}  // namespace chat
