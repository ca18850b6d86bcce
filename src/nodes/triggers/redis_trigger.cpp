#include "nodes/nodes.h"
#include "triggers/listeners/redis_lists.h"

namespace nodes {
namespace {

// Begins a run with an element that has left a Redis list.
class RedisTrigger final : public engine::BaseApp {
public:
    explicit RedisTrigger(const engine::NodeSetup& setup) : BaseApp(setup) {
        const std::string_view problem = triggers::ProblemOfRedisList(
            Settings().Text("method"), Settings().Integer("select"), Settings().Text("key"));
        if (problem.empty()) return;
        Error(problem);
        Refuse(problem, base::Because("incomplete"));
    }

    engine::Outcome Run() override { return Done(TriggerData()); }
};

}  // namespace

void AddRedisTrigger(engine::Factory& factory, const Services&) { factory.Add<RedisTrigger>("redis-trigger"); }

}  // namespace nodes
