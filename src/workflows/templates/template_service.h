#pragma once

#include <atomic>
#include <chrono>
#include <cstdint>
#include <semaphore>
#include <string>

#include "accounts/page.h"
#include "base/cache/ttl_cache.h"
#include "http/client/client.h"
#include "workflows/templates/template.h"

namespace workflows {

// The server from which templates come. Anybody may look at templates, so its answers are reused for a minute, few
// threads wait for it at once, and after a failure it is left alone for a while.
class TemplateService {
public:
    // `address` may be empty: there is no such service.
    TemplateService(http::Client& client, std::string address) : client_(client), address_(std::move(address)) {}

    bool Exists() const { return !address_.empty(); }
    // Both throw Error when it gives no valid answer.
    accounts::Page<WorkflowTemplateDesc> List(const TemplateQuery& query);
    WorkflowTemplate Detail(std::int64_t template_id);

private:
    using Clock = std::chrono::steady_clock;

    template <class T>
    T Ask(const std::string& path, const json::Value& question);

    http::Client& client_;
    const std::string address_;
    base::TtlCache answers_{200, std::chrono::minutes(1)};
    std::counting_semaphore<> calls_{16};
    std::atomic<Clock::time_point> unreachable_until_ = Clock::time_point();
};

}  // namespace workflows
