#pragma once

#include <string>

namespace config {
struct CmdFlag;
}
namespace http {
struct Request;
}
namespace runs {
class CallerPlaces;
class Runs;
struct StartRequest;
}  // namespace runs
namespace workflows {
class McpServers;
class TriggerTokens;
}  // namespace workflows

namespace api {

class MCPResponse;
class Reply;
class Routes;
struct Caller;
struct MCPRequest;

// The workflows that agents use as MCP servers. The protocol is JSON-RPC, with one call and one answer in each request.
class McpApi {
public:
    McpApi(const config::CmdFlag& settings, workflows::TriggerTokens& tokens, workflows::McpServers& servers,
           runs::Runs& runs, const runs::CallerPlaces& places)
        : settings_(settings), tokens_(tokens), servers_(servers), runs_(runs), places_(places) {}

    void Register(Routes& routes);

private:
    void Serve(const Caller& caller, const http::Request& http, const Reply& reply);
    // `too_late` is the message that the agent gets when the workflow times out.
    void HandleToolRequest(runs::StartRequest request, const MCPResponse& response, bool hears_causes,
                           std::string too_late);

    const config::CmdFlag& settings_;
    workflows::TriggerTokens& tokens_;
    workflows::McpServers& servers_;
    runs::Runs& runs_;
    const runs::CallerPlaces& places_;
};

}  // namespace api
