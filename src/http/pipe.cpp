/*
 * Hands bytes from a blocking writer to the connection, with one mutex around all state. The
 * connection is told once, then takes everything that has gathered until then.
 */
#include "http/pipe.h"

#include <utility>

namespace http {

namespace {

constexpr std::size_t kMaxWaiting = 64 << 10;

}  // namespace

// Needs the lock. True only for the first news since the last Take, so many small writes cause one
// wake-up.
bool Pipe::Tell() { return !broken_ && !std::exchange(told_, true); }

bool Pipe::Write(std::string_view piece) {
    std::unique_lock lock(mutex_);
    // Tests the old size, so one large piece may exceed the limit.
    room_.wait(lock, [this] { return broken_ || waiting_.size() < kMaxWaiting; });
    if (broken_ || piece.empty()) return false;
    waiting_ += piece;
    return Tell();
}

bool Pipe::End() {
    std::lock_guard lock(mutex_);
    ended_ = true;
    return Tell();
}

Pipe::Pieces Pipe::Take() {
    std::lock_guard lock(mutex_);
    told_ = false;
    room_.notify_all();
    return {std::exchange(waiting_, {}), ended_};
}

std::function<void()> Pipe::Break() {
    std::lock_guard lock(mutex_);
    broken_ = true;
    waiting_ = {};
    room_.notify_all();
    return std::exchange(when_gone_, nullptr);
}

bool Pipe::Broken() const {
    std::lock_guard lock(mutex_);
    return broken_;
}

std::function<void()> Pipe::WhenGone(std::function<void()> call) {
    std::lock_guard lock(mutex_);
    if (broken_) return call;
    when_gone_ = std::move(call);
    return nullptr;
}

}  // namespace http
