/*
 * Forwards calls under a shared lock and withdraws the target under an exclusive one, so no call
 * can still be using the API once Close has returned.
 */
#include "server/agent_api.h"

#include <mutex>

namespace server {

void AgentApi::Close() {
    const std::unique_lock lock(mutex_);
    api_ = nullptr;
}

std::optional<http::Response> AgentApi::Call(const Member* member, http::Request request,
                                             std::chrono::steady_clock::time_point deadline,
                                             const std::stop_token& stop) {
    const std::shared_lock lock(mutex_);
    return api_ ? api_->Call(member, std::move(request), deadline, stop) : std::nullopt;
}

}  // namespace server
