#include "accounts/accounts.h"
#include "accounts/credentials/credentials.h"
#include "nodes/nodes.h"

namespace nodes {
namespace {

// Holds a text for a voice assistant to speak. The server itself plays nothing.
class VoicePlayback final : public engine::BaseApp {
public:
    VoicePlayback(const engine::NodeSetup& setup, accounts::Credentials& credentials) : BaseApp(setup) {
        credentials.Need(Execution().Record().project, "voice-secret", Settings().Integer("cred"), App().name);
    }

    engine::Outcome Run() override { return Done(); }
};

}  // namespace

void AddVoicePlayback(engine::Factory& factory, const Services& services) {
    factory.Add<VoicePlayback>("voice-playback", services.accounts.credentials);
}

}  // namespace nodes
