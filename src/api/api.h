#pragma once

#include <memory>
#include <string>

#include "http/message.h"
#include "http/server.h"

namespace accounts {
struct Accounts;
}
namespace config {
class Catalogues;
struct CmdFlag;
}  // namespace config
namespace runs {
struct Archive;
class LocalVariables;
class Runs;
}  // namespace runs
namespace scripts {
class Runner;
}
namespace state {
class Cache;
class Limits;
}  // namespace state
namespace storage {
class Databases;
}
namespace workflows {
class McpServers;
class NodeTypes;
class PublishedApis;
class WorkflowSaver;
class TriggerTokens;
class Workflows;
}  // namespace workflows
namespace workspace {
class Snippets;
class SnippetUses;
}  // namespace workspace

namespace api {

class SessionStore;

// What the routes stand on. It all must outlive the Api.
struct Services {
    const config::CmdFlag& settings;
    const config::Catalogues& catalogues;
    state::Cache& cache;
    state::Limits& limits;
    storage::Databases& databases;
    accounts::Accounts& accounts;
    SessionStore& sessions;
    const workflows::NodeTypes& nodeTypes;
    workflows::Workflows& workflows;
    workflows::WorkflowSaver& saver;
    workflows::PublishedApis& publishedApis;
    workflows::TriggerTokens& triggerTokens;
    workflows::McpServers& mcpServers;
    runs::LocalVariables& localVariables;
    runs::Runs& runs;
    runs::Archive& archive;
    scripts::Runner& scripts;
    workspace::Snippets& snippets;
    workspace::SnippetUses& snippetUses;
    std::string version;  // of the program: browsers fetch the editor anew when it changes
};

// Answers every HTTP request: the editor's files, and the routes under "/v1".
class Api {
public:
    explicit Api(const Services& services);
    ~Api();

    // Blocks; the server calls it on its worker threads.
    void Handle(http::Request request, http::Answer answer);

    // Whether the request's route has a use for more than a small body. Does not block.
    bool AllowsLargeBody(const http::Request& head) const;

    // What a client gets whose request nobody answered.
    static http::Response Lost();

private:
    struct State;
    std::unique_ptr<State> state_;
};

}  // namespace api
