#include "agents/mcp/external_servers.h"

#include <fmt/format.h>

#include <algorithm>
#include <set>

#include "base/crypto/crypto.h"
#include "base/reason.h"
#include "base/text/values.h"

namespace agents {
namespace {

constexpr std::string_view kServers = "mcpServers";
constexpr std::string_view kInvalid = "invalid external mcp config";

[[noreturn]] void Refuse(std::string_view why) {
    base::ThrowInvalid(fmt::format("{}: {}", kInvalid, why),
                       base::OnPages("external_servers.wrong_file").With("cause", why));
}

void TrimText(std::string& text) { text = std::string(base::Trim(text)); }

// Other programs know more settings. One that was dropped in silence would only show when nothing works.
void RefuseUnsupported(std::string_view name, const json::Object& entry) {
    const auto refuse = [&](std::string_view key, std::string_view value) {
        const std::string part = fmt::format("“{}: {}”", key, value);
        base::ThrowInvalid(fmt::format("{}: {}: {} isn't supported", kInvalid, name, part),
                           base::OnPages("external_servers.unsupported").With("name", name).With("part", part));
    };
    if (const json::Value* type = json::Find(entry, "type");
        type && type->is_string() && base::Lower(type->get_string()) == "sse")
        refuse("type", "sse");
    if (const json::Value* token = json::Find(entry, "token");
        token && token->is_string() && base::Trim(std::string_view(token->get_string())).find(' ') != std::string::npos)
        base::ThrowInvalid(fmt::format("{}: {}: the token contains a space", kInvalid, name),
                           base::OnPages("error.token_blank").With("name", name));
    const json::Value* const headers = json::Find(entry, "headers");
    if (!headers || !headers->is_object()) return;
    for (const auto& [header, value] : headers->get_object()) {
        const std::string key = base::Lower(header);
        if (key == "content-type" || key == "accept") continue;
        if (key != "authorization") refuse("headers", header);
        const std::string_view text = value.is_string() ? base::Trim(std::string_view(value.get_string())) : "";
        const std::string_view scheme = text.substr(0, text.find(' '));
        if (scheme != text && base::Lower(scheme) != "bearer") refuse(header, scheme);
    }
}

// Other programs' files have the token among the headers.
std::string TokenOf(const json::Object& entry) {
    const json::Value* const headers = json::Find(entry, "headers");
    const json::Value* const value =
        headers && headers->is_object() ? json::Find(headers->get_object(), "Authorization") : nullptr;
    if (!value || !value->is_string()) return {};
    constexpr std::string_view kBearer = "bearer ";
    std::string_view token = base::Trim(std::string_view(value->get_string()));
    if (base::Lower(token.substr(0, kBearer.size())) == kBearer) token = base::Trim(token.substr(kBearer.size()));
    return std::string(token);
}

std::string TypeOf(const McpServerConfig& server) {
    if (server.type == kStdio || server.type == kStreamableHttp) return server.type;
    if (server.type == "sse") return std::string(kStreamableHttp);
    return std::string(!server.command.empty() && server.url.empty() ? kStdio : kStreamableHttp);
}

McpServerConfig ServerOf(std::string_view name, const json::Value& value) {
    if (base::Trim(name).empty() || value.is_null()) Refuse(name);
    McpServerConfig server;
    try {
        json::Read(value, server);
    } catch (const base::Error& error) {
        Refuse(fmt::format("{}: {}", name, error.what()));
    }
    for (std::string* text : {&server.id, &server.type, &server.category, &server.url, &server.token, &server.command})
        TrimText(*text);
    server.type = TypeOf(server);
    // So other programs' files say it.
    if (const json::Value* off = json::Find(value.get_object(), "disabled"); off && *off == true)
        server.enabled = false;
    if (server.IsLocal()) {
        if (server.command.empty()) Refuse(fmt::format("{} command required", name));
        server.url.clear();
        server.token.clear();
    } else {
        if (!IsWebAddress(server.url)) Refuse(fmt::format("{} invalid url", name));
        if (server.token.empty()) server.token = TokenOf(value.get_object());
        server.command.clear();
        server.args.clear();
        server.env.clear();
    }
    return server;
}

}  // namespace

bool IsWebAddress(std::string_view url) { return url.starts_with("http://") || url.starts_with("https://"); }

bool McpCacheEntry::Allows(std::string_view tool) const {
    return AllowsAll() || std::ranges::find(enabledTools, tool) != enabledTools.end();
}

json::Object ParseMcpDocument(std::string_view text) {
    json::Value document;
    try {
        document = json::Parse(text);
    } catch (const base::Error& error) {
        Refuse(error.what());
    }
    if (!document.is_object()) Refuse("the text must be a JSON object");
    const json::Value* const servers = document.get_object().if_contains(kServers);
    if (!servers || servers->is_null()) Refuse("mcpServers required");
    if (!servers->is_object()) Refuse("mcpServers must be an object");
    return std::move(document.get_object());
}

bool AddMissingIds(json::Object& document) {
    bool has_changed = false;
    std::set<std::string> ids;
    for (auto& [name, value] : document.at(kServers).get_object()) {
        json::Object* const entry = value.if_object();
        if (!entry) continue;
        const json::Value* const found = entry->if_contains("id");
        std::string id(found && found->is_string() ? base::Trim(std::string_view(found->get_string())) : "");
        if (id.empty() || !ids.insert(id).second) {
            id = base::UUID();
            (*entry)["id"] = id;
            ids.insert(std::move(id));
            has_changed = true;
        }
    }
    return has_changed;
}

McpServerConfigs ServersOf(const json::Object& document, WrongEntries wrong) {
    std::map<std::string, const json::Value*> entries;  // by name, so that the first of two stays the first
    for (const auto& [name, value] : document.at(kServers).get_object()) entries[std::string(name)] = &value;
    McpServerConfigs servers;
    std::map<std::string, std::string> names;  // by the address
    for (const auto& [name, value] : entries) {
        try {
            McpServerConfig server = ServerOf(name, *value);
            if (wrong == WrongEntries::Refused && !server.IsLocal()) RefuseUnsupported(name, value->get_object());
            if (!server.IsLocal())
                if (const auto [other, is_new] = names.emplace(server.url, name); !is_new)
                    base::ThrowInvalid(
                        fmt::format("external mcp url exists: {} and {}", other->second, name),
                        base::OnPages("external_servers.same_url").With("one", other->second).With("other", name));
            servers.emplace(name, std::move(server));
        } catch (const base::Error&) {
            if (wrong == WrongEntries::Refused) throw;
        }
    }
    return servers;
}

}  // namespace agents
