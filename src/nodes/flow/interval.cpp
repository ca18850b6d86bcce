#include <algorithm>

#include "nodes/nodes.h"

namespace nodes {
namespace {

// A century: long enough for every use, and it doesn't overflow the clocks.
constexpr std::int64_t kMaxSeconds = std::int64_t(100) * 366 * 24 * 3600;

class Interval final : public engine::BaseApp {
public:
    explicit Interval(const engine::NodeSetup& setup)
        : BaseApp(setup), seconds_(std::clamp<std::int64_t>(Settings().Integer("interval"), 0, kMaxSeconds)) {
        if (Settings().Count() != 1)
            throw base::Error(base::codes::kInvalidParams, "invalid parameters, interval is required");
    }

    engine::Outcome Run() override {
        const bool has_waited = Instance().until != base::Time{};
        return has_waited ? Done() : Wait(nullptr, base::Now() + seconds_);
    }

private:
    const std::chrono::seconds seconds_;
};

}  // namespace

void AddInterval(engine::Factory& factory, const Services&) { factory.Add<Interval>("interval"); }

}  // namespace nodes
