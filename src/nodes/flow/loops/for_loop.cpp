#include "nodes/nodes.h"

namespace nodes {
namespace {

// Gives a count that other nodes read. A node repeats itself through its own repeat policy, not through this one.
class ForLoop final : public engine::BaseApp {
public:
    explicit ForLoop(const engine::NodeSetup& setup) : BaseApp(setup), loops_(Settings().Integer("loop")) {
        if (Settings().Count() != 1)
            throw base::Error(base::codes::kInvalidParams, "invalid parameters, loops is required");
        if (loops_ < 0) Refuse("loops should be >= 0");
    }

    engine::Outcome Run() override { return Done(loops_); }

private:
    const std::int64_t loops_;
};

}  // namespace

void AddForLoop(engine::Factory& factory, const Services&) { factory.Add<ForLoop>("for-loop"); }

}  // namespace nodes
