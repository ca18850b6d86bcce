#include <fmt/format.h>

#include "accounts/accounts.h"
#include "accounts/credentials/credentials.h"
#include "nodes/nodes.h"

namespace nodes {
namespace {

// Holds a text for a voice assistant to speak. The server itself plays nothing.
class VoicePlayback final : public engine::BaseApp {
public:
    VoicePlayback(const engine::NodeSetup& setup, accounts::Credentials& credentials) : BaseApp(setup) {
        constexpr const char* kKind = "voice-secret";
        const std::string& project = Execution().Record().project;
        const std::int64_t id = Settings().Integer("cred");
        if (!credentials.GetCreditByIdOrDefaultCred(project, kKind, id))
            base::ThrowInternal(fmt::format("invalid credential id in + app[{}]", App().name),
                                base::Because("no_credential").At("cred"));
        credentials.Need<accounts::VoiceSecret>(project, kKind, id, App().name);
    }

    engine::Outcome Run() override { return Done(); }
};

}  // namespace

void AddVoicePlayback(engine::Factory& factory, const Services& services) {
    factory.Add<VoicePlayback>("voice-playback", services.accounts.credentials);
}

}  // namespace nodes
