#pragma once

#include "accounts/credentials.h"
#include "accounts/env_vars.h"
#include "accounts/languages.h"
#include "config/catalogues.h"
#include "config/settings.h"
#include "engine/factory.h"
#include "http/client.h"
#include "runs/local_variables.h"
#include "runs/runs.h"
#include "runs/seen_data.h"
#include "scripts/runner.h"
#include "workflows/workflows.h"
#include "workspace/snippets.h"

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
