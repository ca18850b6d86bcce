/*
 * Keeps named queues in this process's memory and creates each at its first use. The outer mutex
 * is held only to find a queue; after that the queue's own mutex and condition serve, so consumers
 * that wait on one queue don't hold up another.
 */
#include "state/queues.h"

#include <condition_variable>
#include <deque>
#include <mutex>
#include <unordered_map>

#include "base/error.h"

namespace state {
namespace {

class InMemory final : public Queues {
public:
    void Push(const std::string& full_name, std::string value) override {
        Queue& queue = Find(full_name);
        {
            const std::lock_guard lock(queue.mutex);
            queue.values.push_back(std::move(value));
        }
        // One element serves one consumer, and with the mutex released that one can go on at once.
        queue.changed.notify_one();
    }

    std::optional<std::string> WaitAndPop(const std::string& full_name, std::stop_token stop) override {
        Queue& queue = Find(full_name);
        std::unique_lock lock(queue.mutex);
        queue.changed.wait(lock, stop, [&] { return !queue.values.empty(); });
        // The stop counts even if there is an element, which stays for others. Past this point the
        // wait has ended because of an element, so front() is valid.
        if (stop.stop_requested()) {
            // The notification that woke this consumer may have been meant for another one.
            queue.changed.notify_one();
            return std::nullopt;
        }
        std::string value = std::move(queue.values.front());
        queue.values.pop_front();
        return value;
    }

private:
    struct Queue {
        std::mutex mutex;
        std::condition_variable_any changed;
        std::deque<std::string> values;
    };

    // Queues are never removed: there are only a few, and consumers wait on them.
    Queue& Find(const std::string& full_name) {
        const std::lock_guard lock(mutex_);
        // References into an unordered_map survive the insertion of other keys, so the queue can
        // be used after the mutex is released.
        return queues_[full_name];
    }

    std::mutex mutex_;
    std::unordered_map<std::string, Queue> queues_;
};

}  // namespace

std::string Queues::FullName(std::string_view key, std::string_view engine) {
    if (engine != "fast" && engine != "standard") throw base::Error(base::codes::kInternal, "invalid engine");
    return std::string(engine).append("/").append(key);
}

std::unique_ptr<Queues> MemoryQueues() { return std::make_unique<InMemory>(); }

}  // namespace state
