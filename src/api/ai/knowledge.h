#pragma once

#include <cstdint>
#include <functional>
#include <stop_token>
#include <string>
#include <vector>

#include "base/workers.h"

namespace agents {
class AgentCards;
}
namespace ai {
class KnowledgeBases;
}  // namespace ai
namespace storage {
class Databases;
}
namespace workflows {
class NodeTypes;
}

namespace api {

struct Caller;
class Reply;
class Routes;

// The page of a project's knowledge bases.
class KnowledgeApi {
public:
    KnowledgeApi(storage::Databases& databases, const workflows::NodeTypes& types, ai::KnowledgeBases& bases,
                 agents::AgentCards& cards)
        : databases_(databases), types_(types), bases_(bases), cards_(cards) {}
    ~KnowledgeApi() { end_.request_stop(); }

    void Register(Routes& routes);

private:
    // Answers with the id that `index` returns. The work goes on when the caller has left.
    void Index(const Reply& reply, std::function<std::int64_t(const std::stop_token& stop)> index);

    // Whoever adds a document wants to ask about it, and wouldn't look for a list of such on the agent's card.
    void ChooseForOwnAgent(const Caller& caller, std::int64_t id);

    // The agents, everybody's, and the nodes that would miss the base.
    std::vector<std::string> UsersOf(const Caller& caller, std::int64_t id);

    storage::Databases& databases_;
    const workflows::NodeTypes& types_;
    ai::KnowledgeBases& bases_;
    agents::AgentCards& cards_;
    std::stop_source end_;
    base::Workers indexers_{"knowledge", 8};  // each takes minutes and much memory
};

}  // namespace api
