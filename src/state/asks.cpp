/*
 * Answers questions within one process, on the asker's own thread, and lets any Asks put a
 * question to the holder of a lock. Serve files a function under its topic, Ask calls it and hands
 * the result or the exception to `done`, and AskHolder finds the member before it calls Ask.
 */
#include "state/asks.h"

#include <map>
#include <mutex>
#include <shared_mutex>

#include "base/error.h"
#include "state/locks.h"

namespace state {
namespace {

class InMemory final : public Asks {
public:
    void Ask(std::int64_t, const std::string& topic, std::string body, std::chrono::milliseconds, Done done) override {
        std::string answer;
        try {
            // Shared, so questions run side by side, while ending a subscription waits for them.
            // An answer must therefore not call Serve or end a subscription here.
            const std::shared_lock lock(mutex_);
            const auto server = servers_.find(topic);
            if (server == servers_.end()) throw base::Error(base::codes::kNotReady, "nobody answers \"" + topic + "\"");
            answer = server->second(body);
        } catch (...) {
            return done(std::current_exception(), {});
        }
        // Outside the try, or a throwing `done` would be called twice.
        done(nullptr, std::move(answer));
    }

    Subscription Serve(const std::string& topic, std::function<std::string(const std::string&)> answer) override {
        const std::lock_guard lock(mutex_);
        servers_[topic] = std::move(answer);
        // A shared_ptr runs its deleter even for a null pointer.
        return {nullptr, [this, topic](void*) {
                    const std::lock_guard all(mutex_);
                    servers_.erase(topic);
                }};
    }

private:
    std::shared_mutex mutex_;
    std::map<std::string, std::function<std::string(const std::string&)>> servers_;
};

}  // namespace

void Asks::AskHolder(Locks& locks, const std::string& lock, const std::string& topic, std::string body,
                     std::chrono::milliseconds limit, Done done) {
    std::optional<std::int64_t> holder;
    try {
        holder = locks.HolderOf(lock);
        if (!holder) throw base::Error(base::codes::kNotReady, "nobody holds \"" + lock + "\"");
    } catch (const base::Error&) {
        return done(std::current_exception(), {});
    }
    // Also outside the try, so that `done` gets one call.
    Ask(*holder, topic, std::move(body), limit, std::move(done));
}

std::unique_ptr<Asks> MemoryAsks() { return std::make_unique<InMemory>(); }

}  // namespace state
