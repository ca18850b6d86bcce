/*
 * Declares the route handlers for node kinds that people write, as a class which keeps references
 * to the services it works with. Register takes the route table, as do the three narrower
 * registration methods, and the two permission checks take a caller together with one app.
 */
#pragma once

namespace accounts {
class EnvVars;
class Projects;
}  // namespace accounts
namespace scripts {
class Runner;
}
namespace workflows {
class CustomApps;
class NodeTypes;
struct CustomApp;
}  // namespace workflows

namespace api {

class Routes;
class Trials;
struct Caller;

// The kinds of nodes that people write themselves.
class CustomAppApi {
public:
    CustomAppApi(accounts::Projects& projects, accounts::EnvVars& variables, const workflows::NodeTypes& types,
                 workflows::CustomApps& apps, scripts::Runner& scripts, Trials& trials)
        : projects_(projects), variables_(variables), types_(types), apps_(apps), scripts_(scripts), trials_(trials) {}

    void Register(Routes& routes);

private:
    void RegisterChanges(Routes& routes);
    void RegisterExchange(Routes& routes);
    void RegisterTrials(Routes& routes);

    bool MayChange(const Caller& caller, const workflows::CustomApp& app);
    void RequireAuthor(const Caller& caller, const workflows::CustomApp& app);

    // These are references, so their objects must outlive this one.
    accounts::Projects& projects_;
    accounts::EnvVars& variables_;
    const workflows::NodeTypes& types_;
    workflows::CustomApps& apps_;
    scripts::Runner& scripts_;
    Trials& trials_;
};

}  // namespace api
