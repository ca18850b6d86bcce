/*
 * Keeps a project's external MCP servers in a document and a cache of what probes found, and
 * answers questions from both. Read and Change load the files with ReadLocked under one lock; a
 * save of a whole new document takes the same lock but uses the lenient ReadReplaced. Once the
 * lock's scope has ended, Release tells the local servers which programs are still wanted, and
 * then changes are broadcast. The id links a server's entry to its cache, even when its name
 * changes.
 */
#include "agents/mcp/external_mcp_files.h"

#include <algorithm>
#include <utility>

#include "base/json/indented.h"
#include "base/json/page_text.h"
#include "base/text/values.h"
#include "workspace/files/project_files.h"

namespace agents {
namespace {

constexpr const char* kDocument = "mcp.json";
constexpr const char* kCache = "mcp-probe-cache.json";
constexpr std::string_view kConnected = "connected";
constexpr std::string_view kDisconnected = "disconnected";
// They hold tokens.
constexpr mode_t kMode = 0600;

struct CacheFile {
    McpCache servers;
};
BOOST_DESCRIBE_STRUCT(CacheFile, (), (servers))

McpCache ParseCache(std::string_view text) { return json::To<CacheFile>(json::Parse(text)).servers; }

// Sorting has to come before unique, which drops only equal neighbours: {" b", "a", "", "b"}
// becomes {"a", "b"}.
std::vector<std::string> Cleaned(std::vector<std::string> names) {
    for (std::string& name : names) name = std::string(base::Trim(name));
    std::erase(names, "");
    std::ranges::sort(names);
    names.erase(std::ranges::unique(names).begin(), names.end());
    return names;
}

McpCacheEntry SeenOf(const McpCache& cache, const std::string& id) {
    const auto seen = cache.find(id);
    return seen == cache.end() ? McpCacheEntry() : seen->second;
}

ExternalMCPView ViewOf(const std::string& name, McpEntry entry, McpCacheEntry seen) {
    McpServerConfig& server = entry.server;
    ExternalMCPView view{.id = std::move(server.id),
                         .name = name,
                         .url = std::move(server.url),
                         .command = std::move(server.command),
                         .args = std::move(server.args),
                         .type = std::move(server.type),
                         .category = std::move(server.category),
                         .enabled = server.enabled,
                         .token = std::move(server.token),
                         .status = seen.status.empty() ? "unknown" : seen.status,
                         .allToolsEnabled = seen.AllowsAll()};
    // Both counts have to be taken before the moves below, which empty the tools and the names
    // that Allows looks up. A name that is enabled but not among the known tools doesn't count.
    view.toolCount = static_cast<std::int64_t>(seen.tools.size());
    view.enabledToolCount = std::ranges::count_if(seen.tools, [&](const auto& tool) { return seen.Allows(tool.name); });
    view.tools = std::move(seen.tools);
    view.enabledToolNames = std::move(seen.enabledTools);
    if (entry.problem) {
        view.error = entry.problem->what();
        view.text = json::PageText(entry.problem->Why());
    }
    return view;
}

// What was wrong before stays as somebody has written it, but for the choice of its tools, which the cache has.
json::Value Written(const McpEntry& entry, json::Value value) {
    // An entry without a problem is written anew from what was read, so other programs' spellings
    // such as "httpUrl" come out in this program's own form.
    if (!entry.problem) return json::ToValue(entry.server);
    if (json::Object* const object = value.if_object()) {
        if (entry.selection.enabledTools) object->erase("enabledTools");
        if (entry.selection.toolAllowlist) object->erase("toolAllowlist");
    }
    return value;
}

}  // namespace

std::filesystem::path ExternalMcpFiles::ExternalMCPConfigPath(const std::string& project) const {
    return root_ / base::Segment(project) / kDocument;
}

void ExternalMcpFiles::WriteDocument(const std::string& project, const json::Object& document) const {
    spaces_.Inner(project).Write(kDocument, json::IndentedText(document), kMode);
}

void ExternalMcpFiles::WriteCache(const std::string& project, const McpCache& cache) const {
    spaces_.Inner(project).Write(kCache, json::Text(json::ToValue(CacheFile{cache})), kMode);
}

// Names the programs that may go on; a disabled or unusable server isn't among them, so its
// session ends as if the entry were deleted.
void ExternalMcpFiles::Release(const std::string& project, const McpEntries& servers) {
    std::vector<StdioMCPSpec> wanted;
    for (const auto& [name, entry] : servers)
        if (entry.isUsable && entry.server.enabled && entry.server.IsLocal()) wanted.push_back(entry.server.Spec());
    local_.ReleaseUnusedStdioSessions(project, wanted);
}

// The result refers to a key of `servers`, so it outlives changes to `document` but not the Files
// object. Entries that are no objects are found by their name, which EntryOf gives them as id.
const std::string& ExternalMcpFiles::Files::NameOf(const std::string& id) const {
    const auto found = std::ranges::find_if(servers, [&](const auto& one) { return one.second.server.id == id; });
    if (found == servers.end()) throw base::Error(base::codes::kNotExist, "external mcp not found");
    return found->first;
}

// The caller must hold the project's lock, since even a read may write: missing ids, or a first
// document without servers. A document or cache that doesn't parse throws.
ExternalMcpFiles::Files ExternalMcpFiles::ReadLocked(const std::string& project) {
    const base::Folder folder = spaces_.Inner(project);
    Files files;
    if (const auto text = folder.Read(kDocument)) {
        files.document = ParseMcpDocument(text->bytes);
        // Agents and people who edit the file know nothing of ids.
        if (AddMissingIds(files.document)) WriteDocument(project, files.document);
    } else {
        files.document = {{"mcpServers", json::Object()}};
        WriteDocument(project, files.document);
    }
    files.servers = EntriesOf(files.document);
    if (const auto text = folder.Read(kCache)) files.cache = ParseCache(text->bytes);
    return files;
}

// Unlike ReadLocked it takes a file that doesn't parse as empty, so a save can replace a broken
// document. It writes nothing.
ExternalMcpFiles::Files ExternalMcpFiles::ReadReplaced(const std::string& project) const {
    const base::Folder folder = spaces_.Inner(project);
    Files files{.document = {{"mcpServers", json::Object()}}, .servers = {}, .cache = {}};
    const auto read = [&](const char* name, const auto& parse) {
        try {
            if (const auto text = folder.Read(name)) parse(text->bytes);
        } catch (const base::Error&) {
            // It doesn't parse, and so holds nothing.
        }
    };
    read(kDocument, [&](const std::string& text) { files.document = ParseMcpDocument(text); });
    read(kCache, [&](const std::string& text) { files.cache = ParseCache(text); });
    // These ids exist in memory only until KeepIds copies them into the new document by name, so a
    // server that had none isn't reported as added.
    AddMissingIds(files.document);
    files.servers = EntriesOf(files.document);
    return files;
}

ExternalMcpFiles::Files ExternalMcpFiles::Read(const std::string& project) {
    Files files;
    {
        const auto lock = locks_.Lock(project, kDocument, {});
        files = ReadLocked(project);
    }
    // Also done on a read, because an edit by hand announces nothing: here a program whose entry
    // is gone gets ended. The lock is free again by now.
    Release(project, files.servers);
    return files;
}

// The callback edits `document` or `cache` and itself writes what it has changed. If it throws,
// nothing is released or announced.
void ExternalMcpFiles::Change(const std::string& project, const std::function<void(Files&)>& change) {
    McpEntries servers;
    {
        const auto lock = locks_.Lock(project, kDocument, {});
        Files files = ReadLocked(project);
        change(files);
        // Taken from the document again, because the callback leaves `files.servers` as it was
        // before the change.
        servers = EntriesOf(files.document);
    }
    Release(project, servers);
    broadcast_.Publish(kChannel, project);
}

std::vector<ExternalMCPView> ExternalMcpFiles::ListExternalMCPFile(const std::string& project) {
    Files files = Read(project);
    std::vector<ExternalMCPView> views;
    for (auto& [name, entry] : files.servers) {
        McpCacheEntry seen = SeenOf(files.cache, entry.server.id);
        views.push_back(ViewOf(name, std::move(entry), std::move(seen)));
    }
    return views;
}

std::string ExternalMcpFiles::ReadExternalMCPConfig(const std::string& project) {
    return json::IndentedText(Read(project).document);
}

json::Object ExternalMcpFiles::ServersIn(std::string_view text) {
    json::Object servers;
    for (const auto& [name, entry] : EntriesOf(ParseMcpDocument(text)))
        servers.emplace(name, json::ToValue(entry.server));
    return servers;
}

std::vector<std::string> ExternalMcpFiles::SaveExternalMCPConfig(const std::string& project, std::string_view text) {
    json::Object document = ParseMcpDocument(text);
    std::vector<std::string> added;
    McpEntries servers;
    {
        const auto lock = locks_.Lock(project, kDocument, {});
        Files old = ReadReplaced(project);
        // The order matters: ids of known names are kept first, then the rest get new ones, and
        // CheckChanges matches by id. The other way round, a text without ids would turn known
        // servers into new ones and lose their cache. A refusal comes before either file is
        // written.
        KeepIds(document, old.document);
        AddMissingIds(document);
        CheckChanges(document, old.document);
        servers = EntriesOf(document);
        json::Object written;
        McpCache cache;
        for (const auto& [name, entry] : servers) {
            const std::string& id = entry.server.id;
            if (std::ranges::none_of(old.servers, [&](const auto& one) { return one.second.server.id == id; }))
                added.push_back(id);
            written.emplace(name, Written(entry, document.at("mcpServers").at(name)));
            const InlineSelection& selection = entry.selection;
            const bool is_known = old.cache.contains(id);
            // Cache entries are carried over one by one, so those of servers missing from the new
            // text are dropped. A server that was neither probed nor given a choice of tools gets
            // none.
            if (!is_known && !selection.enabledTools && !selection.toolAllowlist) continue;
            McpCacheEntry& seen = cache[id];
            if (is_known) seen = std::move(old.cache[id]);
            if (selection.enabledTools || selection.toolAllowlist) {
                // A choice in the text replaces the cached one completely: with toolAllowlist
                // alone, the former names are cleared.
                seen.enabledTools = Cleaned(selection.enabledTools.value_or(std::vector<std::string>()));
                // Without an explicit flag a list restricts only if it names something: ["a"]
                // gives true, [] gives false and so no restriction.
                seen.toolAllowlist = selection.toolAllowlist.value_or(!seen.enabledTools.empty());
            }
        }
        WriteDocument(project, {{"mcpServers", std::move(written)}});
        WriteCache(project, cache);
    }
    Release(project, servers);
    broadcast_.Publish(kChannel, project);
    return added;
}

void ExternalMcpFiles::DeleteExternalMCPFile(const std::string& project, const std::string& id) {
    Change(project, [&](Files& files) {
        files.document.at("mcpServers").get_object().stable_erase(files.NameOf(id));
        WriteDocument(project, files.document);
        if (files.cache.erase(id) > 0) WriteCache(project, files.cache);
    });
}

void ExternalMcpFiles::ToggleExternalMCPFile(const std::string& project, const std::string& id, bool enabled) {
    Change(project, [&](Files& files) {
        const std::string& name = files.NameOf(id);
        json::Value& entry = files.document.at("mcpServers").at(name);
        // A null or a text in place of an entry has nowhere to put the flag. EntryOf has recorded
        // a problem for it, so there is one to throw.
        if (!entry.is_object()) throw base::Failure(*files.servers.at(name).problem);
        entry.get_object()["enabled"] = enabled;
        WriteDocument(project, files.document);
    });
}

void ExternalMcpFiles::SetExternalMCPEnabledTools(const std::string& project, const std::string& id,
                                                  std::optional<std::vector<std::string>> names) {
    Change(project, [&](Files& files) {
        // Called for its exception: without it, the next line would add a cache entry for an
        // unknown id.
        files.NameOf(id);
        McpCacheEntry& seen = files.cache[id];
        seen.toolAllowlist = names.has_value();
        seen.enabledTools = Cleaned(std::move(names).value_or(std::vector<std::string>()));
        WriteCache(project, files.cache);
    });
}

void ExternalMcpFiles::SaveExternalMCPProbe(const std::string& project, const std::string& id,
                                            std::optional<std::vector<MCPToolDef>> tools) {
    Change(project, [&](Files& files) {
        files.NameOf(id);
        McpCacheEntry& seen = files.cache[id];
        seen.status = tools ? kConnected : kDisconnected;
        if (tools) seen.tools = *std::move(tools);
        WriteCache(project, files.cache);
    });
}

// Finds disabled and unusable servers too. `unusable` stays empty for a server that can be called
// but has a setting that isn't supported.
std::optional<ExternalMcpFiles::Found> ExternalMcpFiles::FindById(const std::string& project, const std::string& id) {
    const Files files = Read(project);
    for (const auto& [name, entry] : files.servers)
        if (entry.server.id == id)
            return Found{entry.server, SeenOf(files.cache, id), entry.isUsable ? std::nullopt : entry.problem};
    return std::nullopt;
}

std::optional<ExternalMcpFiles::Found> ExternalMcpFiles::FindByReference(const std::string& project,
                                                                         std::string_view reference) {
    const Files files = Read(project);
    for (const auto& [name, entry] : files.servers) {
        const McpServerConfig& server = entry.server;
        // An id or an address also finds a disabled server, which Found::Allows then refuses; a
        // local name needs an enabled one.
        if (entry.isUsable && (server.id == reference ||
                               (server.IsLocal() ? server.enabled && name == reference : server.url == reference)))
            return Found{server, SeenOf(files.cache, server.id)};
    }
    return std::nullopt;
}

std::vector<ExternalMCPExposed> ExternalMcpFiles::LoadExposedExternalMCPs(const std::string& project) {
    const Files files = Read(project);
    std::vector<ExternalMCPExposed> exposed;
    for (const auto& [name, entry] : files.servers) {
        const McpServerConfig& server = entry.server;
        if (!entry.isUsable || !server.enabled) continue;
        // A server that was never probed has no tools here, so it stays hidden from agents until a
        // probe succeeds.
        McpCacheEntry seen = SeenOf(files.cache, server.id);
        std::erase_if(seen.tools, [&](const MCPToolDef& tool) { return !seen.Allows(tool.name); });
        if (!seen.tools.empty())
            exposed.push_back({server.id, server.IsLocal() ? name : server.url, std::move(seen.tools)});
    }
    return exposed;
}

}  // namespace agents
