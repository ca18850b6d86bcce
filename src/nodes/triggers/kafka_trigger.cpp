#include "nodes/nodes.h"
#include "triggers/listeners/kafka_topics.h"

namespace nodes {
namespace {

// Begins a run with a message of a Kafka topic.
class KafkaTrigger final : public engine::BaseApp {
public:
    explicit KafkaTrigger(const engine::NodeSetup& setup) : BaseApp(setup) {
        const std::string_view problem =
            triggers::ProblemOfKafkaTopic(Settings().Text("topic"), Settings().Text("group_id"));
        if (problem.empty()) return;
        Error(problem);
        Refuse(problem, base::Because("incomplete"));
    }

    engine::Outcome Run() override { return Done(TriggerData()); }
};

}  // namespace

void AddKafkaTrigger(engine::Factory& factory, const Services&) { factory.Add<KafkaTrigger>("kafka-trigger"); }

}  // namespace nodes
