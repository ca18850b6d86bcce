#pragma once

#include <string>

namespace agents {
class AgentTraces;
}
namespace config {
struct CmdFlag;
}
namespace runs {
struct Archive;
class Runs;
}  // namespace runs

namespace api {

class Routes;

// Looking through the runs of a project, and how long they are kept.
class HistoryApi {
public:
    HistoryApi(const config::CmdFlag& settings, runs::Archive& archive, runs::Runs& runs, agents::AgentTraces& traces)
        : settings_(settings), archive_(archive), runs_(runs), traces_(traces) {}

    void Register(Routes& routes);

private:
    void RegisterLists(Routes& routes, const std::string& family);
    void RegisterChanges(Routes& routes, const std::string& family);
    void RegisterRetention(Routes& routes);

    const config::CmdFlag& settings_;
    runs::Archive& archive_;
    runs::Runs& runs_;
    agents::AgentTraces& traces_;
};

}  // namespace api
