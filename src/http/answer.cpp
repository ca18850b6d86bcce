/*
 * Passes a handler's answer on to its receiver, which the destructor releases.
 */
#include "http/server.h"

namespace http {

Answer::Answer(std::shared_ptr<Receiver> receiver) : receiver_(std::move(receiver)) {}
Answer::Answer(Answer&&) noexcept = default;
// The old receiver ends up in `replaced` and is released here, not when `other` dies some time
// later.
Answer& Answer::operator=(Answer&& other) noexcept {
    std::swap(receiver_, other.receiver_);
    const Answer replaced(std::move(other));
    return *this;
}
Answer::~Answer() {
    if (receiver_) receiver_->Release();
}

void Answer::Send(Response response) {
    if (receiver_) receiver_->Send(std::move(response));
}

std::unique_ptr<Stream> Answer::Begin(Response head) { return receiver_->Begin(std::move(head)); }

}  // namespace http
