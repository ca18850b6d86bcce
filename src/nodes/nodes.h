#pragma once

#include "engine/factory.h"

// Declared only, so that a change to a service's header rebuilds just the nodes that include it.
namespace accounts {
struct Accounts;
}
namespace agents {
struct Bundle;
}
namespace ai {
struct Bundle;
}
namespace chat {
struct Bundle;
}
namespace config {
class Catalogues;
struct CmdFlag;
}  // namespace config
namespace http {
class Client;
}
namespace runs {
struct Bundle;
}
namespace scripts {
struct Bundle;
}
namespace state {
class Cache;
}
namespace workflows {
struct Bundle;
}
namespace workspace {
struct Bundle;
}

// The kinds of nodes. Each is a source with its class and a .json of the same name that describes it; kinds that do the
// same work share a source.
namespace nodes {

// What nodes need from outside their run.
struct Services {
    const config::CmdFlag& settings;
    const config::Catalogues& catalogues;
    http::Client& client;
    state::Cache& cache;
    accounts::Accounts& accounts;
    scripts::Bundle& scripts;
    workflows::Bundle& workflows;
    runs::Bundle& runs;
    workspace::Bundle& workspace;
    ai::Bundle& ai;
    agents::Bundle& agents;
    chat::Bundle& chat;
};

// Makes every kind known to the factory, which then holds on to the services.
void AddNodes(engine::Factory& factory, const Services& services);

}  // namespace nodes
