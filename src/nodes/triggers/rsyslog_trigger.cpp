#include "nodes/nodes.h"
#include "triggers/listeners/syslog.h"

namespace nodes {
namespace {

// Begins a run with a syslog message.
class RsyslogTrigger final : public engine::BaseApp {
public:
    explicit RsyslogTrigger(const engine::NodeSetup& setup) : BaseApp(setup) {
        const std::string_view problem =
            triggers::ProblemOfSyslogPort(Settings().Trimmed("protocol"), Settings().Integer("listen_port"));
        if (problem.empty()) return;
        Error(problem);
        Refuse(problem, base::Because("incomplete"));
    }

    engine::Outcome Run() override { return Done(TriggerData()); }
};

}  // namespace

void AddRsyslogTrigger(engine::Factory& factory, const Services&) { factory.Add<RsyslogTrigger>("rsyslog-trigger"); }

}  // namespace nodes
