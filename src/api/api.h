#pragma once

#include <memory>
#include <string>

#include "agents/tools/server_api.h"
#include "http/message.h"
#include "http/server.h"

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
struct Bundle;
}
namespace storage {
class Databases;
}
namespace versions {
class Upgrade;
}
namespace workflows {
struct Bundle;
}
namespace workspace {
struct Bundle;
}

namespace api {

class SessionStore;

// The services that the routes use. They must outlive the Api.
struct Services {
    const config::CmdFlag& settings;
    const config::Catalogues& catalogues;
    storage::Databases& databases;
    state::Bundle& state;
    http::Client& client;
    accounts::Accounts& accounts;
    scripts::Bundle& scripts;
    workflows::Bundle& workflows;
    runs::Bundle& runs;
    workspace::Bundle& workspace;
    ai::Bundle& ai;
    agents::Bundle& agents;
    chat::Bundle& chat;
    versions::Upgrade& upgrade;
    SessionStore& sessions;
    std::string version;  // of the program: browsers fetch the editor anew when it changes
};

// Answers every HTTP request: the editor's files, and the routes under "/v1".
class Api final : public agents::ServerApi {
public:
    explicit Api(const Services& services);
    ~Api() override;

    // Blocks; the server calls it on its worker threads.
    void Handle(http::Request request, http::Answer answer);

    std::optional<http::Response> Call(const Member* member, http::Request request,
                                       std::chrono::steady_clock::time_point deadline,
                                       const std::stop_token& stop) override;

    // Whether the request's route accepts more than a small body. Does not block.
    bool AllowsLargeBody(const http::Request& head) const;
    // Whether the address of such a request exists, so that its large body is worth waiting for.
    bool TakesBody(const http::Request& head) const;
    // Whether the request's route reads its body in place. Does not block.
    bool ReadsInPlace(const http::Request& head) const;

    // The response for a request whose handler never answered.
    static http::Response Lost();

private:
    struct State;
    std::unique_ptr<State> state_;
};

}  // namespace api
