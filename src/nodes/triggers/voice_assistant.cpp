#include "nodes/nodes.h"

namespace nodes {
namespace {

// Begins a run that a voice assistant, or whoever tries the workflow, has started.
class VoiceAssistant final : public engine::BaseApp {
public:
    using BaseApp::BaseApp;

    engine::Outcome Run() override { return Done(engine::StrToJsonObj(Execution().Record().triggerData)); }
};

}  // namespace

void AddVoiceAssistant(engine::Factory& factory, const Services&) { factory.Add<VoiceAssistant>("voice-assistant"); }

}  // namespace nodes
