#pragma once

#include <cstdint>
#include <functional>
#include <stop_token>

#include "base/workers.h"

namespace ai {
class KnowledgeBases;
}  // namespace ai

namespace api {

class Reply;
class Routes;

// The page of a project's knowledge bases.
class KnowledgeApi {
public:
    explicit KnowledgeApi(ai::KnowledgeBases& bases) : bases_(bases) {}
    ~KnowledgeApi() { end_.request_stop(); }

    void Register(Routes& routes);

private:
    // Answers with the id that `index` returns. The work goes on when the caller has left.
    void Index(const Reply& reply, std::function<std::int64_t(const std::stop_token& stop)> index);

    ai::KnowledgeBases& bases_;
    std::stop_source end_;
    base::Workers indexers_{"knowledge", 8};  // each takes minutes and much memory
};

}  // namespace api
