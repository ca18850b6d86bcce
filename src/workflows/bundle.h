#pragma once

#include "base/owner.h"

namespace accounts {
struct Accounts;
}
namespace config {
class Catalogues;
struct CmdFlag;
}  // namespace config
namespace http {
class Client;
}
namespace state {
struct Bundle;
}
namespace storage {
class Databases;
}

namespace workflows {

class CustomApps;
class Definitions;
class McpServers;
class NodeTypes;
class PublishedApis;
class Templates;
class TriggerTokens;
class WorkflowSaver;
class Workflows;

// The services for stored workflows. Other subjects bind to `saver` what their part of a document owns.
struct Bundle {
private:
    base::Owner services_;

public:
    Bundle(storage::Databases& databases, state::Bundle& state, accounts::Accounts& accounts, http::Client& client,
           const config::Catalogues& catalogues, const config::CmdFlag& settings);

    NodeTypes& types;
    CustomApps& customApps;
    Workflows& store;
    Definitions& definitions;
    PublishedApis& publishedApis;
    McpServers& mcpServers;
    TriggerTokens& triggerTokens;
    WorkflowSaver& saver;
    Templates& templates;
};

}  // namespace workflows
