#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/json/json.h"

// The client's side of the Model Context Protocol, whatever carries the messages.
namespace agents {

struct MCPToolDef {
    std::string name;
    std::string description;
    json::Object inputSchema;
};
BOOST_DESCRIBE_STRUCT(MCPToolDef, (), (name, description, inputSchema))

struct McpAnswer {
    std::optional<json::Object> response;  // with "result" or "error"
    std::string text;                      // the response as it came
    std::string problem;                   // why there is none
};

// Leads to one server. `Ask` throws Error when no answer can be read.
class McpConnection {
public:
    virtual ~McpConnection() = default;
    virtual McpAnswer Ask(std::string_view method, json::Object params) = 0;
    virtual void Notify(std::string_view method) = 0;
};

// The server has understood the request and answers with an error: "rpc error: ...".
class McpRefusal : public base::Error {
public:
    explicit McpRefusal(std::string message);
    const std::string& Message() const { return message_; }  // in the server's own words

private:
    std::string message_;
};

// The server answers with a status that stands for a failure.
class McpStatusError : public base::Error {
public:
    McpStatusError(int status, std::string text) : Error(base::codes::kInternal, std::move(text)), status_(status) {}
    int Status() const { return status_; }

private:
    int status_;
};

// Whether a message answers a request: others are notifications, or requests of the server.
bool IsResponse(const json::Object& message);
json::Object McpRequest(std::optional<std::int64_t> id, std::string_view method, std::optional<json::Object> params);

// All of these throw Error. The first request to a server is the handshake.
void Initialize(McpConnection& server);
std::vector<MCPToolDef> ListTools(McpConnection& server);
// Gives the texts of the result, or all of it when it has none. `arguments` is an object or null. What a tool says of
// its failure is an Error, too.
std::string CallTool(McpConnection& server, std::string_view tool, json::Value arguments);

}  // namespace agents
