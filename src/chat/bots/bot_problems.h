#pragma once

#include <chrono>
#include <string>
#include <string_view>

namespace state {
class Cache;
}

namespace chat {

// Why bots can't be listened to, such as a wrong secret, for those who look after them. Only the process that listens
// finds out; the others read it here.
class BotProblems {
public:
    explicit BotProblems(state::Cache& cache) : cache_(cache) {}

    // Counts until the next attempt should have been made. `bot` is its `Bot::id`.
    void Note(std::string_view platform, const std::string& bot, const std::string& problem,
              std::chrono::seconds until_next);
    // "" when it is well, or nobody knows.
    std::string Find(std::string_view platform, const std::string& bot);

private:
    state::Cache& cache_;
};

}  // namespace chat
