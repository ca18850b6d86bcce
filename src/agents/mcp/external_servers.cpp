/*
 * Turns the text of an mcp.json into server entries and judges them. ParseMcpDocument makes sure
 * that there is an object of servers, on which the other functions rely; EntriesOf then reads the
 * entries one by one and records what is wrong with them instead of throwing, so one bad entry
 * doesn't hide the rest. For a save, KeepIds and AddMissingIds settle the ids first, because
 * CheckChanges uses them to find what an entry was before, and it throws for problems that the new
 * text brings in.
 */
#include "agents/mcp/external_servers.h"

#include <fmt/format.h>

#include <algorithm>
#include <set>
#include <span>

#include "base/crypto/crypto.h"
#include "base/reason.h"
#include "base/text/values.h"

namespace agents {
namespace {

constexpr std::string_view kServers = "mcpServers";
constexpr std::string_view kInvalid = "invalid external mcp config";

[[noreturn]] void Refuse(std::string_view why, std::string_view on_pages) {
    base::ThrowInvalid(fmt::format("{}: {}", kInvalid, why),
                       base::OnPages("external_servers.wrong_file").With("cause", on_pages));
}
[[noreturn]] void Refuse(std::string_view why) { Refuse(why, why); }

void TrimText(std::string& text) { text = std::string(base::Trim(text)); }

// What other programs know and this one doesn't, of what changes how a server works. Dropped in silence, it would only
// show when nothing works.
constexpr std::string_view kUnknownToAll[] = {"includeTools", "excludeTools", "disabledTools"};
constexpr std::string_view kUnknownToLocal[] = {"cwd", "envFile", "headers"};
constexpr std::string_view kUnknownToRemote[] = {"oauth", "auth", "authProviderType"};
constexpr std::string_view kTransports[] = {"type", "transport", "transportType"};
// What may stand in front of a token. Any other first word may be the secret itself.
constexpr std::string_view kSchemes[] = {"basic", "digest", "token", "apikey", "negotiate", "oauth"};

// A value that is no string counts as missing. The view points into the entry, so it mustn't
// outlive a change there.
std::string_view TextIn(const json::Object& entry, std::string_view key) {
    const json::Value* const value = json::Find(entry, key);
    return value && value->is_string() ? base::Trim(std::string_view(value->get_string())) : "";
}

// Lets an unsupported setting pass when it is empty or off: null, false, "", {} and [] do, while
// true or ["x"] doesn't.
bool SaysNothing(const json::Value& value) {
    if (const json::Object* const object = value.if_object()) return object->empty();
    if (const json::Array* const list = value.if_array()) return list->empty();
    return value.is_null() || value == json::Value(false) || value == json::Value("");
}

void RefuseUnsupported(std::string_view name, const json::Object& entry, bool is_local) {
    const auto refuse = [&](std::string_view part) {
        const base::Reason reason = is_local ? base::OnPages("external_servers.unsupported_program")
                                             : base::OnPages("external_servers.unsupported");
        base::ThrowInvalid(fmt::format("{}: {}: “{}” isn't supported", kInvalid, name, part),
                           base::Reason(reason).With("name", name).With("part", fmt::format("“{}”", part)));
    };
    const auto refuse_each = [&](std::span<const std::string_view> keys) {
        for (const std::string_view key : keys)
            if (const json::Value* const value = json::Find(entry, key); value && !SaysNothing(*value)) refuse(key);
    };
    refuse_each(kUnknownToAll);
    if (is_local) return refuse_each(kUnknownToLocal);
    // TypeOf reads "sse" as streamable HTTP, so the entry can still be usable, but people are told
    // that the transport itself isn't supported.
    for (const std::string_view key : kTransports)
        if (base::Lower(TextIn(entry, key)) == "sse") refuse(fmt::format("{}: sse", key));
    refuse_each(kUnknownToRemote);
    if (TextIn(entry, "token").find(' ') != std::string::npos)
        base::ThrowInvalid(fmt::format("{}: {}: the token contains a space", kInvalid, name),
                           base::OnPages("error.token_blank").With("name", name));
    const json::Value* const headers = json::Find(entry, "headers");
    if (!headers || !headers->is_object()) return;
    for (const auto& [header, value] : headers->get_object()) {
        const std::string key = base::Lower(header);
        if (key == "content-type" || key == "accept") continue;
        if (key != "authorization") refuse(fmt::format("headers: {}", std::string_view(header)));
        const std::string_view text = value.is_string() ? base::Trim(std::string_view(value.get_string())) : "";
        // Without a space find gives npos and the scheme is the whole text, so a bare token
        // passes, as does "Bearer abc". "Basic abc" is refused with its scheme named, "abc def"
        // with the header's name alone.
        const std::string_view scheme = text.substr(0, text.find(' '));
        if (scheme == text || base::Lower(scheme) == "bearer") continue;
        const bool is_known = std::ranges::find(kSchemes, base::Lower(scheme)) != std::end(kSchemes);
        refuse(is_known ? fmt::format("{}: {}", std::string_view(header), scheme) : std::string(header));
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
    // The scheme is compared in lower case and cut off: "Bearer abc" and "BEARER  abc" both give
    // "abc", and a plain "abc" stays as it is.
    if (base::Lower(token.substr(0, kBearer.size())) == kBearer) token = base::Trim(token.substr(kBearer.size()));
    return std::string(token);
}

// A known type is kept. Otherwise a command without an address means a local program, and anything
// else, also a command together with an address, means HTTP.
std::string TypeOf(const McpServerConfig& server) {
    if (server.type == kStdio || server.type == kStreamableHttp) return server.type;
    if (server.type == "sse") return std::string(kStreamableHttp);
    return std::string(!server.command.empty() && server.url.empty() ? kStdio : kStreamableHttp);
}

// Reads what can be read, and then throws Error for what makes the server unusable.
void ReadEntry(std::string_view name, const json::Value& value, McpEntry& entry) {
    if (base::Trim(name).empty() || value.is_null()) Refuse(name, fmt::format("{}: null", name));
    if (!value.is_object()) Refuse(fmt::format("{}: it must be an object", name));
    McpServerConfig& server = entry.server;
    std::string wrong;
    // Each member is read on its own, so one of the wrong kind costs only itself, and the others
    // can still be shown. The first error is kept and thrown at the end.
    for (const auto& [key, part] : value.get_object()) try {
            const json::Value member = json::Object{{key, part}};
            json::Read(member, server);
            json::Read(member, entry.selection);
        } catch (const base::Error& error) {
            if (wrong.empty()) wrong = fmt::format("{}: {}", name, error.what());
        }
    for (std::string* text : {&server.id, &server.type, &server.category, &server.url, &server.token, &server.command})
        TrimText(*text);
    // So other programs' files say it.
    for (const char* const key : {"serverUrl", "httpUrl"})
        if (server.url.empty()) server.url = TextIn(value.get_object(), key);
    if (const json::Value* off = json::Find(value.get_object(), "disabled"); off && *off == true)
        server.enabled = false;
    // Has to be settled before the branch below, which clears the fields of the other kind: the
    // type is derived from the command and the address.
    server.type = TypeOf(server);
    if (server.IsLocal()) {
        server.url.clear();
        server.token.clear();
    } else {
        if (server.token.empty()) server.token = TokenOf(value.get_object());
        server.command.clear();
        server.args.clear();
        server.env.clear();
    }
    if (!wrong.empty()) Refuse(wrong);
    if (server.IsLocal() && server.command.empty()) Refuse(fmt::format("{} command required", name));
    if (!server.IsLocal() && !IsWebAddress(server.url)) Refuse(fmt::format("{} invalid url", name));
}

McpEntry EntryOf(std::string_view name, const json::Value& value) {
    McpEntry entry;
    try {
        ReadEntry(name, value, entry);
        // The place of this line separates two kinds of problem: one from ReadEntry leaves the
        // server unusable, one from RefuseUnsupported leaves it usable with a remark.
        entry.isUsable = true;
        RefuseUnsupported(name, value.get_object(), entry.server.IsLocal());
    } catch (const base::Failure& problem) {
        entry.problem = problem;
    }
    // So that people can see and delete what is no server at all.
    if (entry.server.id.empty()) entry.server.id = name;
    if (entry.server.type.empty()) entry.server.type = kStreamableHttp;
    return entry;
}

base::Failure SameUrl(std::string_view one, std::string_view other) {
    return {base::codes::kInvalidParams, fmt::format("external mcp url exists: {} and {}", one, other),
            base::OnPages("external_servers.same_url").With("one", one).With("other", other)};
}

// What a former document says of the same server, perhaps under another name.
const json::Object::value_type* Former(const json::Object& before, std::string_view name, const json::Value& entry) {
    // Objects are matched by id and other values by name. Both documents need their ids by now,
    // because two missing ids would count as equal.
    for (const auto& former : before.at(kServers).get_object()) {
        const json::Object* const object = former.value().if_object();
        const bool is_same = object && entry.is_object() ? TextIn(*object, "id") == TextIn(entry.get_object(), "id")
                                                         : std::string_view(former.key()) == name;
        if (is_same) return &former;
    }
    return nullptr;
}

}  // namespace

bool IsWebAddress(std::string_view url) { return url.starts_with("http://") || url.starts_with("https://"); }

bool McpCacheEntry::Allows(std::string_view tool) const {
    return AllowsAll() || std::ranges::find(enabledTools, tool) != enabledTools.end();
}

// Checks only the outer form: what stands in the servers is left to EntryOf, so the document stays
// readable with a broken entry in it.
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

// Ids end up unique among the entries that are objects. With the ids "a", "a" and "" the first
// keeps "a", the others get new ones, and the result is true, which tells ReadLocked to write the
// document.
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

McpEntries EntriesOf(const json::Object& document) {
    McpEntries entries;
    for (const auto& [name, value] : document.at(kServers).get_object())
        entries.emplace(std::string(name), EntryOf(name, value));
    std::map<std::string, std::string> names;  // by the address
    for (auto& [name, entry] : entries) {
        if (!entry.isUsable || entry.server.IsLocal()) continue;
        // Of several usable servers with one address the first stays usable, so an address leads
        // to one server. Both it and the later one get the problem; with three, the first ends up
        // naming the last of them.
        const auto [other, is_new] = names.emplace(entry.server.url, name);
        if (is_new) continue;
        entry.isUsable = false;
        entry.problem = entries.at(other->second).problem = SameUrl(other->second, name);
    }
    return entries;
}

// Goes by name, so that a text without ids can be saved without its servers losing their cache. An
// entry that was renamed as well as stripped of its id isn't recognised. An empty id copied here
// is still filled in by AddMissingIds.
void KeepIds(json::Object& document, const json::Object& before) {
    const json::Object& former = before.at(kServers).get_object();
    for (auto& [name, value] : document.at(kServers).get_object()) {
        const json::Value* const known = former.if_contains(name);
        if (known && known->is_object() && value.is_object() && TextIn(value.get_object(), "id").empty())
            value.get_object()["id"] = TextIn(known->get_object(), "id");
    }
}

// Leaves out what was already wrong, so an old mistake in one entry doesn't keep people from
// saving another.
void CheckChanges(const json::Object& document, const json::Object& before) {
    std::map<std::string, const json::Value*> entries;  // by name, so that the first of two is named first
    for (const auto& [name, value] : document.at(kServers).get_object()) entries[std::string(name)] = &value;
    std::map<std::string, std::pair<std::string, bool>> names;  // by the address, and whether it is new there
    for (const auto& [name, value] : entries) {
        const auto* const former = Former(before, name, *value);
        const bool is_same = former && std::string_view(former->key()) == name && former->value() == *value;
        const McpEntry entry = EntryOf(name, *value);
        if (entry.problem && !is_same) throw base::Failure(*entry.problem);
        if (!entry.isUsable || entry.server.IsLocal()) continue;
        // A server that keeps its address under a new name hasn't moved, as it is found by its id.
        const bool is_moved = !former || EntryOf(former->key(), former->value()).server.url != entry.server.url;
        const auto [other, is_first] = names.emplace(entry.server.url, std::pair(name, is_moved));
        // Two servers at one address are refused only if one of them is new there. If A and B
        // already shared it, both pass; if C joins them, the error names A and C.
        if (!is_first && (is_moved || other->second.second)) throw SameUrl(other->second.first, name);
    }
}

}  // namespace agents
