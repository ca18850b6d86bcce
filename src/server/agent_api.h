#pragma once

#include <shared_mutex>

#include "agents/tools/server_api.h"

namespace server {

// Leads the agents' tools to the API for as long as it exists: agents in workflows work until the engine ends, which is
// after HTTP.
class AgentApi final : public agents::ServerApi {
public:
    void Open(agents::ServerApi& api) { api_ = &api; }
    // Waits for the calls that are going on. Later ones get no answer.
    void Close();

    std::optional<http::Response> Call(const Member* member, http::Request request,
                                       std::chrono::steady_clock::time_point deadline,
                                       const std::stop_token& stop) override;

private:
    std::shared_mutex mutex_;  // shared by the calls
    agents::ServerApi* api_ = nullptr;
};

}  // namespace server
