#pragma once

namespace accounts {
class Configs;
}
namespace config {
struct CmdFlag;
}
namespace workspace {
class VoiceAssistant;
}

namespace api {

class Routes;

// What programs on people's desks ask of the server: one listens to voice commands, another presses keys for workflows.
class VoiceApi {
public:
    VoiceApi(const config::CmdFlag& settings, accounts::Configs& configs, workspace::VoiceAssistant& assistant)
        : settings_(settings), configs_(configs), assistant_(assistant) {}

    void Register(Routes& routes);

private:
    const config::CmdFlag& settings_;
    accounts::Configs& configs_;
    workspace::VoiceAssistant& assistant_;
};

}  // namespace api
