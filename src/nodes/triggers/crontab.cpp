#include "triggers/schedules/crontab.h"

#include "base/error.h"
#include "nodes/nodes.h"

namespace nodes {
namespace {

// Begins a run that the clock started.
class Crontab final : public engine::BaseApp {
public:
    explicit Crontab(const engine::NodeSetup& setup) : BaseApp(setup) {
        // The schedule is the one that the workflow was saved with: expressions in it are not resolved.
        const engine::Settings settings(App().parameters);
        try {
            triggers::CheckCrontab(settings.Text("expr"));
        } catch (const base::Error& error) {
            Error(error.what());
            Refuse(error.what(), base::Because("schedule").At("expr"));
        }
    }

    engine::Outcome Run() override {
        const std::string now = base::TimeText(base::Now());
        return Done(json::Value(now.substr(0, now.find('.'))));
    }
};

}  // namespace

void AddCrontab(engine::Factory& factory, const Services&) { factory.Add<Crontab>("crontab"); }

}  // namespace nodes
