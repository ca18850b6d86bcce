#pragma once

#include <chrono>
#include <cstdint>
#include <functional>
#include <initializer_list>
#include <map>
#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "agents/loop/tool.h"
#include "agents/loop/tool_context.h"
#include "agents/tools/server_api.h"
#include "base/json/json.h"

namespace accounts {
class ApiKeys;
}
namespace config {
struct CmdFlag;
}
namespace http {
class Headers;
}
namespace workflows {
class NodeTypes;
}

namespace agents {

class ServerApi;

struct PlatformServices {
    ServerApi* const& api;  // null until the server answers requests
    accounts::ApiKeys& keys;
    const config::CmdFlag& settings;
    const workflows::NodeTypes& types;
};

// One call of a tool that manages this server: what the model wants, and the requests that do it. They are made for the
// person for whom the agent works. All that is wrong here throws Error, whose message the model reads.
class PlatformCall {
public:
    PlatformCall(const PlatformServices& services, const ToolContext& context, const ToolCall& call,
                 const std::vector<Param>& params);

    // Reading arguments. A missing one counts as "", and white space at both ends never counts.

    const std::string& Text(std::string_view name) const;
    // Throws Error for the mark that an agent finds in place of a secret when it reads its earlier calls again.
    const std::string& Secret(std::string_view name) const;
    // Throws `error` when it is missing, or "NAME is required".
    const std::string& Required(std::string_view name, const char* error = nullptr) const;
    // Throws `error` unless the argument is a whole number.
    std::int64_t Id(std::string_view name, const char* error) const;
    // Throws Error unless it says yes or no.
    bool Flag(std::string_view name) const;
    // A number of results; `usual` unless it is a whole number above 0.
    std::int64_t Limit(std::int64_t usual) const;
    std::vector<std::string> Pieces(std::string_view name) const;  // between commas; one may be empty
    // The text of a JSON object that has a text for each of these members.
    const std::string& Document(std::string_view name, std::initializer_list<const char*> members) const;
    // All of them as texts, for people.
    std::string ArgsJson() const;

    // Making requests. They return the answer's text as it is: the model reads what the editor does.

    static constexpr std::chrono::seconds kTimeout{30};
    static constexpr std::chrono::hours kNoTimeout{24 * 365};

    // Evaluated from the left, so the first argument that is wrong is reported.
    struct Request {
        const char* method;
        std::string path;
        std::string body = {};
        std::vector<std::pair<std::string, std::string>> query = {};  // blank values are left out
        std::chrono::seconds timeout = kTimeout;
    };
    std::string Send(const Request& request) const;
    std::string Post(const char* path, const json::Object& body) const;

    // Throws when the agent is stopped.
    void Sleep(std::chrono::nanoseconds duration) const;

    // Links to this server in an answer's record, or in each record of its list, lead people where they have opened it.
    // The server itself knows only its settings.
    std::string WithLinks(const std::string& answer, std::string_view member) const;

    const ToolContext& Context() const { return context_; }
    const workflows::NodeTypes& Types() const { return services_.types; }

private:
    void CheckApiKey() const;

    const PlatformServices& services_;
    const ToolContext& context_;
    std::map<std::string, std::string, std::less<>> arguments_;
};

// Tells a workflow that a request starts which node and which row of agents have called it.
void AddSource(const HostNode& caller, http::Headers& headers);
// For whom the agent's requests are made.
ServerApi::Member MemberOf(const ToolContext& context);

// What the server has answered, or null when it has refused the request, or answered in another form.
json::Value ResultIn(const std::string& answer);

// The answer of a route that refuses what doesn't exist with this code. Its message becomes the usual one.
std::string WithNotExist(const std::string& answer, std::string_view code);

// The answer with this member in front and its version at the end, as SeenVersions finds them.
std::string WithVersionOf(const std::string& answer, std::string_view member, const json::Value& id);

// The answer with each entry of its list changed, since a model pays for each word. A refusal stays as it is.
std::string WithEachEntry(const std::string& answer, const std::function<void(json::Object&)>& change);

// {"error": MESSAGE}
std::string ErrorText(std::string_view message);

// Null stands for no choice.
json::Value ListOrNull(const std::vector<std::string>& texts);

// A whole number and nothing else.
std::optional<std::int64_t> WholeNumber(std::string_view text);
// The whole number with which the text begins.
std::optional<std::int64_t> LeadingNumber(std::string_view text);

}  // namespace agents
