/*
 * Works out what differs between two versions of a workflow, for a model to read. Both versions
 * are turned into JSON and compared field by field, first the workflow's own fields and then its
 * nodes, which are paired by instId. GetWorkflowVersion compares the current version with its
 * neighbour in the history and passes on refusals, while ChangesSince compares a version seen
 * earlier with the current one and gives null when something can't be read. Both fetch through
 * ReadVersion and end in DiffWorkflowVersions.
 */
#include "agents/tools/platform/workflow_changes.h"

#include <fmt/format.h>

#include <algorithm>

#include "base/json/sort_keys.h"
#include "workflows/document/document.h"

namespace agents {
namespace {

using workflows::AppData;

// An entry of the version history. Just enough is read to pick two versions, whose content is then
// fetched one by one.
struct ListedVersion {
    std::int64_t version = 0;
    bool isCurrent = false;
};
BOOST_DESCRIBE_STRUCT(ListedVersion, (), (version, isCurrent))

struct VersionList {
    std::vector<ListedVersion> list;
};
// The server wraps the entries in an object, so this holds the one member that is needed.
BOOST_DESCRIBE_STRUCT(VersionList, (), (list))

constexpr const char* kFields[] = {"name",        "desc",         "enabled", "agentEnabled",
                                   "inputSchema", "outputSchema", "engine",  "triggerApp"};
// A node's field that isn't named here can change without being reported. The names are those in
// the JSON, and one that AppData doesn't have would make Changes throw.
constexpr const char* kNodeFields[] = {"name",         "template",    "desc",     "connections", "parameters",
                                       "errorHandler", "loopHandler", "isIgnore", "eventGateway"};

// The order in which a client wrote the members of an object doesn't count.
json::Value Sorted(json::Value value) {
    // Works on its own copy, as the value is passed by value, so the caller's document keeps its
    // order.
    json::SortKeys(value);
    return value;
}

// Compares two records of the same type by the fields named. Going through JSON lets one function
// serve both workflows and nodes. A switch turned on comes out as {"field": "enabled", "from":
// false, "to": true}.
template <class Record, std::size_t n>
json::Array Changes(const Record& older, const Record& newer, const char* const (&fields)[n]) {
    // Copies are taken as objects, so the record must be one that converts to a JSON object.
    const json::Object from = json::ToValue(older).as_object();
    const json::Object to = json::ToValue(newer).as_object();
    json::Array changes;
    for (const char* const field : fields) {
        const json::Value before = Sorted(from.at(field));
        const json::Value after = Sorted(to.at(field));
        // Texts are compared after sorting, so {"a":1,"b":2} and {"b":2,"a":1} count as equal.
        if (json::Text(before) != json::Text(after))
            changes.push_back({{"field", field}, {"from", before}, {"to", after}});
    }
    return changes;
}

// The nodes by their ids.
std::map<std::string, AppData> Nodes(const std::string& apps, const char* which) {
    // Pairing goes by id, so a node without one is left out, and of two nodes with the same id the
    // later one counts.
    std::map<std::string, AppData> nodes;
    try {
        // Empty text isn't valid JSON and would throw, so it is taken as null. An array is the
        // list of nodes itself; anything else is read as a whole document, whose apps are taken.
        const json::Value value = apps.empty() ? json::Value() : json::Parse(apps);
        for (AppData& node :
             value.is_array() ? json::To<std::vector<AppData>>(value) : json::To<workflows::WorkflowData>(value).apps)
            if (!node.instId.empty()) nodes.insert_or_assign(node.instId, std::move(node));
    } catch (const base::Error& error) {
        // Says which of the two versions was unreadable, "previous" or "current", as the caller
        // named it.
        base::ThrowInternal(fmt::format("parse {} version apps: {}", which, error.what()));
    }
    return nodes;
}

// The part that all three actions share. Name and template help the model to recognise the node,
// and are left out when empty.
json::Object NodeChange(const char* action, const AppData& node) {
    json::Object change{{"action", action}, {"instId", node.instId}};
    if (!node.name.empty()) change.emplace("name", node.name);
    if (!node.template_.empty()) change.emplace("template", node.template_);
    return change;
}

// With nodes a and b before, and b and c now, a is removed, c is added, and b is listed as changed
// only if one of its fields differs.
json::Array NodeChanges(const std::map<std::string, AppData>& older, const std::map<std::string, AppData>& newer) {
    // Keyed by id, so the result is ordered by id and not by action, and the same versions give
    // the same list.
    std::map<std::string, json::Object> changes;
    for (const auto& [id, node] : older)
        if (!newer.contains(id)) changes.emplace(id, NodeChange("removed", node));
    for (const auto& [id, node] : newer) {
        const auto before = older.find(id);
        if (before == older.end()) {
            changes.emplace(id, NodeChange("added", node));
        } else if (json::Array fields = Changes(before->second, node, kNodeFields); !fields.empty()) {
            // Named as in the newer version. If the name itself has changed, the old one stands
            // under changes.
            json::Object change = NodeChange("changed", node);
            change.emplace("changes", std::move(fields));
            changes.emplace(id, std::move(change));
        }
    }
    json::Array list;
    for (auto& [id, change] : changes) list.push_back(std::move(change));
    return list;
}

// A version's number counts within its workflow, so both are sent.
std::string ReadVersion(const PlatformCall& call, std::int64_t workflow, std::int64_t version) {
    return call.Post("/v1/workflow/version/get", {{"workflowId", workflow}, {"version", version}});
}

// Answers made here get the same wrapping as the server's, so that the model reads one shape.
std::string Answer(json::Object response) { return json::Text(json::Object{{"response", std::move(response)}}); }

}  // namespace

// Members without differences are left out, so equal versions give just the two numbers.
json::Object DiffWorkflowVersions(const WorkflowSnapshot& older, const WorkflowSnapshot& newer) {
    json::Object diff{{"fromVersion", older.version}, {"toVersion", newer.version}};
    if (json::Array fields = Changes(older, newer, kFields); !fields.empty()) diff.emplace("fields", std::move(fields));
    // Read first, so when both are unreadable the error is about the previous one.
    const auto before = Nodes(older.apps, "previous");
    if (json::Array nodes = NodeChanges(before, Nodes(newer.apps, "current")); !nodes.empty())
        diff.emplace("nodes", std::move(nodes));
    return diff;
}

// The try spans the whole body, so a failed request, conversion or parse all lead to null. This
// only adds detail to a refusal, and must not replace that with an error of its own.
json::Value ChangesSince(const PlatformCall& call, std::int64_t workflow, std::int64_t version) try {
    // Asked for the number of the current version, which the caller doesn't know.
    const json::Value now = ResultIn(call.Post("/v1/workflow/get", {{"id", workflow}}));
    if (now.is_null()) return nullptr;
    const json::Value before = ResultIn(ReadVersion(call, workflow, version));
    const json::Value after = ResultIn(ReadVersion(call, workflow, json::To<std::int64_t>(now.at("currentVersion"))));
    if (before.is_null() || after.is_null()) return nullptr;
    return DiffWorkflowVersions(json::To<WorkflowSnapshot>(before), json::To<WorkflowSnapshot>(after));
} catch (const base::Error&) {
    return nullptr;
}

std::string GetWorkflowVersion(const PlatformCall& call) {
    const std::int64_t id = call.Id("workflow_id", "invalid workflow id");
    // Two entries are enough: the current version and the one to compare it with.
    std::string answer = call.Post("/v1/workflow/version/list", {{"workflowId", id}, {"limit", 2}, {"offset", 0}});
    const json::Value page = ResultIn(answer);
    if (page.is_null()) return answer;
    const std::vector<ListedVersion> versions = json::To<VersionList>(page).list;
    if (versions.empty()) return Answer({{"message", "no version history"}});
    // Not an error: the same number on both sides and a message tell the model that there is
    // nothing to compare.
    if (versions.size() == 1)
        return Answer({{"fromVersion", versions[0].version},
                       {"toVersion", versions[0].version},
                       {"message", "no previous version"}});

    // After a return to an earlier version, the current one isn't the latest.
    const std::size_t current = versions[1].isCurrent && !versions[0].isCurrent ? 1 : 0;
    // Kept in the places that the versions have in the list. If it holds 5 and 4, and 4 is
    // current, then current is 1 and the result goes from version 5 to version 4.
    WorkflowSnapshot snapshots[2];
    for (const std::size_t at : {1 - current, current}) {
        answer = ReadVersion(call, id, versions[at].version);
        const json::Value snapshot = ResultIn(answer);
        // The server's own answer for the version that couldn't be had.
        if (snapshot.is_null()) return answer;
        json::Read(snapshot, snapshots[at]);
    }
    return Answer(DiffWorkflowVersions(snapshots[1 - current], snapshots[current]));
}

}  // namespace agents
