/*
 * Speaks the client's side of the protocol over an McpConnection: the handshake, the tool list
 * page by page, and a tool call whose result becomes plain text. Requests go through Ask;
 * ThrowRefusal then turns an "error" member into McpRefusal, and only after that may ResultOf read
 * "result". Initialize has to come before the other two. Nothing is remembered here between calls.
 */
#include "agents/mcp/mcp_client.h"

#include <fmt/format.h>

#include <algorithm>
#include <iterator>

#include "base/reason.h"
#include "base/text/values.h"

namespace agents {
namespace {

// Of all tools of a server. Its descriptions are read by models, which take far less.
constexpr std::size_t kMaxListBytes = 4 << 20;

struct ToolPage {
    std::vector<MCPToolDef> tools;
    std::string nextCursor;
};
BOOST_DESCRIBE_STRUCT(ToolPage, (), (tools, nextCursor))

// To a model, a name with a line break could look like the heading of another server.
bool IsToolName(std::string_view name) {
    // The parameter is unsigned because a plain char may be negative for bytes above 0x7F, and
    // letters outside ASCII would then pass for control characters.
    const auto is_control = [](unsigned char c) { return c < ' ' || c == 0x7F; };
    return !base::Trim(name).empty() && std::ranges::none_of(name, is_control);
}

// Returns quietly when there is no response at all, so ListTools and CallTool check for that
// themselves. An error without a readable message still throws, as "rpc error" alone.
void ThrowRefusal(const McpAnswer& answer) {
    const json::Value* const error = answer.response ? answer.response->if_contains("error") : nullptr;
    if (!error || error->is_null()) return;
    const json::Object* const members = error->if_object();
    const json::Value* const message = members ? members->if_contains("message") : nullptr;
    throw McpRefusal(message && message->is_string() ? std::string(message->get_string()) : std::string());
}

const json::Value& ResultOf(const McpAnswer& answer) {
    // Never missing: what else is a response holds an error.
    return answer.response->at("result");
}

base::Reason NoConnection(std::string_view cause) {
    return base::OnPages("external_servers.failed").With("cause", cause);
}

// The view points into `members`, so it must not outlive that object. A missing key and a value of
// another type both give an empty view.
std::string_view TextAt(const json::Object& members, std::string_view key) {
    const json::Value* const value = members.if_contains(key);
    return value && value->is_string() ? std::string_view(value->get_string()) : std::string_view();
}

// "[image/png, 70 bytes]", in place of letters that a model can't read.
std::string Named(const json::Object& item, std::string_view base64) {
    const std::string_view type = TextAt(item, "mimeType");
    // Four base64 letters stand for three bytes, less one for each "=" at the end: 96 letters with
    // "==" give 96 / 4 * 3 - 2 = 70.
    const std::size_t padding = base64.ends_with("==") ? 2 : base64.ends_with('=') ? 1 : 0;
    return fmt::format("[{}, {} bytes]", type.empty() ? "data" : type, base64.size() / 4 * 3 - padding);
}

std::string Readable(const json::Object& item) {
    const std::string_view type = TextAt(item, "type");
    if (type == "text") return std::string(TextAt(item, "text"));
    if (type == "resource_link") return std::string(TextAt(item, "uri"));
    if (type == "resource") {
        const json::Value* const found = item.if_contains("resource");
        if (!found || !found->is_object()) return {};
        const json::Object& resource = found->get_object();
        return resource.contains("text") ? std::string(TextAt(resource, "text"))
                                         : Named(resource, TextAt(resource, "blob"));
    }
    // Images, audio and unknown kinds all end here, so an item of a new kind still leaves a trace:
    // without "mimeType" and "data" it reads "[data, 0 bytes]".
    return Named(item, TextAt(item, "data"));
}

// Each item is a part of the answer.
std::string TextsOf(const json::Value& result) {
    const json::Object* const members = result.if_object();
    const json::Value* const content = members ? members->if_contains("content") : nullptr;
    std::string texts;
    if (!content || !content->is_array()) return texts;
    for (const json::Value& value : content->get_array()) {
        const std::string text = value.is_object() ? Readable(value.get_object()) : "";
        // Skipped before the separator is added, so "a", "" and "b" give two lines with no blank
        // one between them.
        if (text.empty()) continue;
        if (!texts.empty()) texts += '\n';
        texts += text;
    }
    return texts;
}

bool IsFailure(const json::Value& result) {
    const json::Object* const members = result.if_object();
    const json::Value* const is_error = members ? members->if_contains("isError") : nullptr;
    return is_error && is_error->is_bool() && is_error->get_bool();
}

}  // namespace

McpRefusal::McpRefusal(std::string message)
    : Error(base::codes::kInternal, message.empty() ? "rpc error" : "rpc error: " + message),
      message_(std::move(message)) {}

// A null counts as missing, so {"result": null} is no response. ResultOf relies on this.
bool IsResponse(const json::Object& message) {
    const auto has = [&](std::string_view key) {
        const json::Value* const value = message.if_contains(key);
        return value && !value->is_null();
    };
    return has("result") || has("error");
}

json::Object McpRequest(std::optional<std::int64_t> id, std::string_view method, std::optional<json::Object> params) {
    json::Object message{{"jsonrpc", "2.0"}};
    if (id) message["id"] = *id;
    message["method"] = method;
    if (params) message["params"] = *std::move(params);
    return message;
}

void Initialize(McpConnection& server) {
    try {
        // Inside the try, so that a refusal gets the same "initialize failed" prefix as a broken
        // connection.
        ThrowRefusal(
            server.Ask("initialize", {{"protocolVersion", "2025-03-26"},
                                      {"capabilities", json::Object()},
                                      {"clientInfo", {{"name", "quenrift-mcp-client"}, {"version", "1.0.0"}}}}));
    } catch (const base::Error& error) {
        const auto* const refusal = dynamic_cast<const McpStatusError*>(&error);
        const bool needs_key = refusal && (refusal->Status() == 401 || refusal->Status() == 403);
        base::ThrowInternal(fmt::format("initialize failed: {}", error.what()),
                            needs_key ? base::OnPages("external_servers.refused") : NoConnection(error.what()));
    }
    server.Notify("notifications/initialized");
}

std::vector<MCPToolDef> ListTools(McpConnection& server) {
    std::vector<MCPToolDef> tools;
    std::size_t bytes = 0;
    for (std::string cursor;;) {
        McpAnswer answer;
        try {
            answer = server.Ask("tools/list", cursor.empty() ? json::Object() : json::Object{{"cursor", cursor}});
        } catch (const McpStatusError&) {
            // Passed on as it is: the next clause would replace it with a general error, and the
            // caller could no longer read its Status().
            throw;
        } catch (const base::Error& error) {
            base::ThrowInternal(fmt::format("tools/list failed: {}", error.what()), NoConnection(error.what()));
        }
        ThrowRefusal(answer);
        if (!answer.response) base::ThrowInternal(answer.problem);
        ToolPage page;
        try {
            json::Read(ResultOf(answer), page);
        } catch (const base::Error& error) {
            base::ThrowInternal(fmt::format("parse json failed: {}", error.what()));
        }
        std::erase_if(page.tools, [](const MCPToolDef& tool) { return !IsToolName(tool.name); });
        std::ranges::move(page.tools, std::back_inserter(tools));
        // A server may name further pages for ever.
        bytes += answer.text.size();
        // The sum covers the raw answers of all pages, dropped tools included. With 3 MiB in the
        // first page and 2 MiB in the second, the second one throws, and no partial list is
        // returned.
        if (bytes > kMaxListBytes)
            base::ThrowInternal("tools/list failed: the list is too long", NoConnection("the list is too long"));
        // A repeated cursor would fetch the same page again. Cursors that take turns, as A, B, A,
        // pass this check and are stopped by the limit on bytes.
        if (page.nextCursor.empty() || page.nextCursor == cursor) return tools;
        cursor = std::move(page.nextCursor);
    }
}

std::string CallTool(McpConnection& server, std::string_view tool, json::Value arguments) {
    McpAnswer answer;
    try {
        answer = server.Ask("tools/call", {{"name", tool}, {"arguments", std::move(arguments)}});
    } catch (const base::Error& error) {
        // Failures of the connection become general errors here. A refusal is thrown below,
        // outside the try, and so keeps its type and the server's own words.
        base::ThrowInternal(fmt::format("tools/call failed: {}", error.what()));
    }
    ThrowRefusal(answer);
    if (!answer.response && !answer.problem.empty()) base::ThrowInternal(answer.problem);
    std::string texts = answer.response ? TextsOf(ResultOf(answer)) : "";
    // A result with no readable item, such as one with structured data only, is handed over as the
    // raw response rather than as nothing.
    if (texts.empty()) texts = std::move(answer.text);
    if (answer.response && IsFailure(ResultOf(answer))) base::ThrowInternal(texts);
    return texts;
}

}  // namespace agents
