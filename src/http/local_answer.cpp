/*
 * Lets one thread wait for an answer that other code produces, gathering it in memory. Send stores
 * a whole response; Begin stores a head and hands out a Body whose writes append to it, and
 * destroying that Body completes the answer. The first of them claims response_, and later answers
 * are dropped. The flags and the response are guarded by mutex_, and once has_left_ is set, writes
 * return false.
 */
#include "http/local_answer.h"

#include <algorithm>

#include "http/client/client.h"

namespace http {

class LocalAnswer::Body final : public Stream {
public:
    explicit Body(std::shared_ptr<LocalAnswer> answer) : answer_(std::move(answer)) {}
    ~Body() override { answer_->End(); }

    bool Write(std::string_view piece) override { return answer_->Add(piece); }
    bool Gone() const override { return answer_->HasLeft(); }
    void WhenGone(std::function<void()> call) override {
        {
            // Test and store share one lock, so a Leave on another thread either finds the
            // callback or is seen here. The late call below runs unlocked, as it may come back
            // into this object.
            const std::lock_guard lock(answer_->mutex_);
            if (!answer_->has_left_) {
                answer_->when_gone_ = std::move(call);
                return;
            }
        }
        call();
    }

private:
    const std::shared_ptr<LocalAnswer> answer_;
};

std::optional<Response> LocalAnswer::Wait(Clock::time_point deadline, const std::stop_token& stop) {
    std::unique_lock lock(mutex_);
    changed_.wait_until(lock, stop, deadline, [this] { return is_complete_ || has_left_; });
    // False flags here mean the deadline or a stop request. Leave locks mutex_ itself, so the lock
    // has to go first.
    if (!is_complete_ || has_left_) {
        lock.unlock();
        Leave();
        return std::nullopt;
    }
    Response response = std::move(*response_);
    lock.unlock();
    if (response.constant) response.body = *std::exchange(response.constant, std::nullopt);
    if (response.file) {
        const auto bytes = response.file->file.ReadAt(0, std::min<std::uint64_t>(response.file->size, kMaxAnswerBytes));
        response.body = bytes.value_or("");
        response.file.reset();
    }
    return response;
}

// A caller who has left takes nothing more, but its answer still counts as the first.
bool LocalAnswer::Claim(Response response, bool is_complete) {
    const std::lock_guard lock(mutex_);
    // The optional stays engaged after Wait has moved its content out and after Leave, so it also
    // records that an answer was claimed.
    if (response_) return false;
    response_ = std::move(response);
    is_complete_ = is_complete;
    changed_.notify_all();
    return true;
}

void LocalAnswer::Send(Response response) { Claim(std::move(response), true); }

std::unique_ptr<Stream> LocalAnswer::Begin(Response head) {
    if (Claim(std::move(head), false)) return std::make_unique<Body>(shared_from_this());
    // The loser writes to a separate answer that has already been left: its writes fail and the
    // winner's bytes stay untouched.
    const auto nobody = std::make_shared<LocalAnswer>();
    nobody->Leave();
    return std::make_unique<Body>(nobody);
}

bool LocalAnswer::HasLeft() const {
    const std::lock_guard lock(mutex_);
    return has_left_;
}

void LocalAnswer::Release() noexcept { Claim({.status = 500, .headers = {}, .body = {}}, true); }

bool LocalAnswer::Add(std::string_view piece) {
    {
        const std::lock_guard lock(mutex_);
        if (has_left_) return false;
        if (response_->body.size() + piece.size() <= kMaxAnswerBytes) {
            response_->body += piece;
            return true;
        }
    }
    Leave();
    return false;
}

void LocalAnswer::End() {
    const std::lock_guard lock(mutex_);
    is_complete_ = true;
    changed_.notify_all();
}

void LocalAnswer::Leave() {
    std::function<void()> call;
    {
        const std::lock_guard lock(mutex_);
        has_left_ = true;
        response_.emplace();
        // Taken out under the lock and called after it, so it runs at most once.
        call = std::exchange(when_gone_, nullptr);
        changed_.notify_all();
    }
    if (call) call();
}

}  // namespace http
