/*
 * Holds the run up for a set time by running twice: the first Run asks to wait until now plus the
 * interval, and the next one finds that moment set on its instance and finishes.
 */
#include "nodes/nodes.h"
#include "nodes/waiting_time.h"

namespace nodes {
namespace {

class Interval final : public engine::BaseApp, engine::Waits {
public:
    explicit Interval(const engine::NodeSetup& setup)
        : BaseApp(setup), time_(WaitingTime<std::chrono::milliseconds>(Settings(), "interval")) {
        // time_ is initialised before these checks, so WaitingTime meets a missing or empty
        // setting first.
        if (Settings().Count() != 1)
            throw base::Error(base::codes::kInvalidParams, "invalid parameters, interval is required");
        if (Settings().Trimmed("interval").empty())
            Refuse("interval is missing", base::Because("empty").At("interval"));
    }

    engine::Outcome Run() override {
        // Without this test the node would start a new wait whenever it is run again.
        const bool has_waited = Instance().until.IsSet();
        return has_waited ? Done() : Wait(nullptr, base::Now() + time_);
    }

    static constexpr std::nullptr_t Cancelled = nullptr;  // it keeps nothing

private:
    const std::chrono::milliseconds time_;
};

}  // namespace

void AddInterval(engine::Factory& factory, const Services&) { factory.Add<Interval>("interval"); }

}  // namespace nodes
