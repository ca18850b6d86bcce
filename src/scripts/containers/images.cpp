/*
 * Makes sure that the engine has an image before a container needs it. Runs that lack the same
 * image share one Pull, which a worker carries out while they wait on changed_, each within its
 * own limit. The pull has its own deadline and goes on when those who wait give up, so a later run
 * may find the image there.
 */
#include "scripts/containers/images.h"

#include <fmt/format.h>

#include <sstream>

#include "base/log/log.h"

namespace scripts {
namespace {

constexpr std::chrono::hours kPullLimit{1};

}  // namespace

void Images::Need(const std::string& image, const Docker::Limit& limit) {
    if (docker_.Try("GET", fmt::format("/images/{}/json", image), limit)) return;
    std::unique_lock lock(mutex_);
    // This reference into the map holds only while the lock does: the worker erases the entry when
    // it is done. Hence the copy that is taken before waiting.
    std::shared_ptr<Pull>& current = pulls_[image];
    if (!current) {
        current = std::make_shared<Pull>();
        workers_.Post([this, image, pull = current] {
            try {
                Fetch(image);
            } catch (...) {
                pull->failure = std::current_exception();
            }
            const std::lock_guard done(mutex_);
            pull->isDone = true;
            // With the entry gone, the next Need starts anew, also after a failure.
            pulls_.erase(image);
            changed_.notify_all();
        });
    }
    const std::shared_ptr<Pull> pull = current;
    // Ends when the pull is done, at the deadline or on a stop. After a stop, Need may return
    // normally without the image.
    changed_.wait_until(lock, limit.stop, limit.deadline, [&] { return pull->isDone; });
    if (pull->failure) std::rethrow_exception(pull->failure);
    if (!pull->isDone && !limit.stop.stop_requested())
        ThrowContainerError(fmt::format("the image {} is still being fetched: try again in a few minutes", image));
}

// The engine reports its progress line by line, and failures among it.
void Images::Fetch(const std::string& image) {
    base::log::Warning("ImagePull {}", image);
    std::istringstream lines(
        docker_.Call("POST", "/images/create?fromImage=" + http::EncodePercent(image),
                     {.deadline = std::chrono::steady_clock::now() + kPullLimit, .stop = end_.get_token()}));
    for (std::string line; std::getline(lines, line);) {
        // The word may also stand elsewhere in a line, so only a string under the key "error" of
        // the parsed object counts.
        if (line.find("\"error\"") == std::string::npos) continue;
        const json::Value step = json::Parse(line);
        const json::Value* error = step.is_object() ? step.get_object().if_contains("error") : nullptr;
        if (error && error->is_string()) ThrowContainerError(std::string(error->get_string()));
    }
}

}  // namespace scripts
