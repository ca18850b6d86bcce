#pragma once

#include <deque>
#include <functional>
#include <map>
#include <memory>
#include <mutex>
#include <string>

namespace engine {

// Lets one at a time do something, in the order in which they came. Whoever waits holds no thread.
class Turns {
public:
    // The next one begins when it dies.
    using Turn = std::shared_ptr<const void>;
    using Begin = std::function<void(Turn)>;  // only hands work on

    // Calls `begin` at once when nobody else has a turn of this name, else after all who came before.
    void Wait(const std::string& name, Begin begin);
    // Nobody who waits gets a turn any more.
    void End();

private:
    void Next(const std::string& name);

    std::mutex mutex_;
    std::map<std::string, std::deque<Begin>> waiting_;  // behind the one who has the turn
};

}  // namespace engine
