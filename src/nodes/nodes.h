#pragma once

#include "engine/factory.h"

// Declared only, so that a change to a service's header rebuilds just the nodes that include it.
namespace accounts {
class Credentials;
class EnvVars;
class Languages;
}  // namespace accounts
namespace config {
class Catalogues;
struct CmdFlag;
}  // namespace config
namespace http {
class Client;
}
namespace runs {
class LocalVariables;
class Runs;
class SeenData;
}  // namespace runs
namespace scripts {
class Runner;
}
namespace workflows {
class Workflows;
}
namespace workspace {
class Snippets;
}

// The kinds of nodes. Each is a source with its class and a .json of the same name that describes it; kinds that do the
// same work share a source.
namespace nodes {

// What nodes need from outside their run.
struct Services {
    runs::Runs& runs;
    runs::SeenData& seenData;
    runs::LocalVariables& localVariables;
    workflows::Workflows& workflows;
    accounts::Languages& languages;
    const config::Catalogues& texts;
    const config::CmdFlag& flag;
    accounts::EnvVars& environment;
    accounts::Credentials& credentials;
    http::Client& client;
    scripts::Runner& scripts;
    workspace::Snippets& snippets;
};

// Makes every kind known to the factory, which then holds on to the services.
void AddNodes(engine::Factory& factory, const Services& services);

}  // namespace nodes
