#pragma once

namespace scripts {
class Runner;
}
namespace workflows {
class CustomApps;
class NodeTypes;
}  // namespace workflows

namespace api {

class Routes;
class Trials;

// The kinds of nodes that people write themselves.
class CustomAppApi {
public:
    CustomAppApi(const workflows::NodeTypes& types, workflows::CustomApps& apps, scripts::Runner& scripts,
                 Trials& trials)
        : types_(types), apps_(apps), scripts_(scripts), trials_(trials) {}

    void Register(Routes& routes);

private:
    void RegisterChanges(Routes& routes);
    void RegisterExchange(Routes& routes);
    void RegisterTrials(Routes& routes);

    const workflows::NodeTypes& types_;
    workflows::CustomApps& apps_;
    scripts::Runner& scripts_;
    Trials& trials_;
};

}  // namespace api
