/*
 * Declares a class that gets the settings and the services it works with once, at construction,
 * and has one entry point, Register, which takes the route table. Forward declarations are enough
 * here, since the class only keeps references.
 */
#pragma once

namespace accounts {
class Usage;
}
namespace config {
struct CmdFlag;
}
namespace scripts {
class Runner;
}
namespace workflows {
class Workflows;
}
namespace workspace {
class Snippets;
class SnippetUses;
}  // namespace workspace

namespace api {

class Routes;
class Trials;

// The projects' code snippets, and the run that tries one out.
class SnippetApi {
public:
    SnippetApi(const config::CmdFlag& settings, workspace::Snippets& snippets, workspace::SnippetUses& uses,
               workflows::Workflows& workflows, accounts::Usage& usage, scripts::Runner& scripts, Trials& trials)
        : settings_(settings),
          snippets_(snippets),
          uses_(uses),
          workflows_(workflows),
          usage_(usage),
          scripts_(scripts),
          trials_(trials) {}

    void Register(Routes& routes);

private:
    // The class owns none of these: whatever is passed to the constructor must outlive this
    // object.
    const config::CmdFlag& settings_;
    workspace::Snippets& snippets_;
    workspace::SnippetUses& uses_;
    workflows::Workflows& workflows_;
    accounts::Usage& usage_;
    scripts::Runner& scripts_;
    Trials& trials_;
};

}  // namespace api
