/*
 * Finds out which workflows of a project call which others, and which nodes name a person, a tool
 * or a knowledge base. ForEachRow reads the stored workflows and DocumentOf their nodes. Calls
 * compares the settings of these nodes with the known ids and published addresses and collects
 * edges, to which AddDegrees and AddCycles add their counts and marks. AsksModel follows the same
 * kind of edges outward from one document. The node descriptions say which settings matter,
 * through their "calls" and "kind", so no node is singled out by name.
 */
#include "workflows/relations.h"

#include <algorithm>
#include <charconv>
#include <functional>
#include <map>
#include <set>
#include <unordered_map>

#include "base/error.h"
#include "base/log/log.h"
#include "base/text/values.h"
#include "http/message.h"
#include "workflows/bindings/published_api.h"
#include "workflows/document/document.h"
#include "workflows/document/expression.h"
#include "workflows/document/node_types.h"

namespace workflows {
namespace {

constexpr std::string_view kApiPath = "/v1/api/";
constexpr std::int64_t kBatchSize = 100;  // documents may be long

// What the graph needs of a workflow.
struct Row {
    std::int64_t id = 0;
    std::string name;
    bool enabled = false;
    std::string triggerApp;
    std::string apps;

    static storage::Layout Table() { return {.table = "workflow"}; }
};
BOOST_DESCRIBE_STRUCT(Row, (), (id, name, enabled, triggerApp, apps))

// Visits the workflows of the project in the order of their ids.
void ForEachRow(storage::Connection& connection, std::string_view project,
                const std::function<void(const Row&)>& visit) {
    // Goes on behind the last id seen instead of counting an offset, so a batch doesn't shift when
    // rows before it vanish. Ids have to be above 0 to be found. With 250 workflows the batches
    // hold 100, 100 and 50 rows, and a fourth, empty one ends the loop.
    for (std::int64_t last = 0;;) {
        const auto rows =
            connection.Select<Row>("where project=? and id>? order by id limit ?", project, last, kBatchSize);
        if (rows.empty()) return;
        last = rows.back().id;
        for (const Row& row : rows) visit(row);
    }
}

// Without nodes, if it can't be read.
WorkflowData DocumentOf(const Row& row) {
    // One workflow that can't be read must not spoil the answer for the whole project. In the
    // graph it still appears as a node, just without calls of its own.
    try {
        return json::To<WorkflowData>(json::Parse(row.apps));
    } catch (const base::Error& error) {
        base::log::Warning("The nodes of workflow {} can't be read: {}", row.id, error.what());
        return {};
    }
}

// The published addresses of the project, "project/module/function", and whom they reach.
using RouteMap = std::map<std::string, std::int64_t, std::less<>>;

// The key has the same three parts, joined by slashes, that NextApiPath cuts out of a text, so
// both must change together. If two rows share an address, the one read last counts.
RouteMap ReadRoutes(storage::Connection& connection, std::string_view project) {
    RouteMap routes;
    for (const API& api : connection.Select<API>("where project=?", project))
        routes[api.project + "/" + api.module + "/" + api.function] = api.workflowId;
    return routes;
}

// Finds the next address of a published workflow in the text, "" when there is none, and cuts the text behind it.
std::string_view NextApiPath(std::string_view& text) {
    // The characters that end a part of the path. Quotes and blanks are among them because
    // addresses also stand inside scripts, "?" and "#" because a query or fragment may follow.
    constexpr std::string_view kEnds = "/ \t\n\v\f\r\"'`?#";
    while (true) {
        const std::size_t found = text.find(kApiPath);
        // Empties the text too. The result is a view into the caller's text, which has to outlive
        // it.
        if (found == std::string_view::npos) return text = {};
        text.remove_prefix(found + kApiPath.size());
        std::size_t end = 0;
        int segments = 0;
        // Takes three parts that are not empty, with a slash after the first two. From "p/m/f?a=1"
        // they end at 1, 3 and 5, so the path is "p/m/f" and "?a=1" stays in the text. "p//f"
        // stops at the empty second part.
        while (segments < 3) {
            const std::size_t begin = end;
            end = std::min(text.find_first_of(kEnds, begin), text.size());
            if (end == begin) break;
            if (++segments < 3 && (end == text.size() || text[end++] != '/')) break;
        }
        // Too few parts, so the search goes on. The prefix is already cut off, so the same place
        // isn't found again.
        if (segments < 3) continue;
        const std::string_view path = text.substr(0, end);
        text.remove_prefix(end);
        return path;
    }
}

// A string comes without quotes, anything else as its JSON text: both "12" and 12 give 12.
std::string TextOf(const json::Value& value) {
    return value.is_string() ? std::string(value.get_string()) : json::Text(value);
}

std::string GetStringFromParam(const AppData& app, std::string_view key) {
    // A setting that is absent and one that is null both give "".
    const json::Value* value = app.parameters.if_contains(key);
    return value && !value->is_null() ? TextOf(*value) : std::string();
}

std::int64_t GetInt64FromParam(const AppData& app, std::string_view key) {
    // Needs a variable of its own, as the trimmed text below is only a view of it.
    const std::string value = GetStringFromParam(app, key);
    const std::string_view text = base::Trim(value);
    std::int64_t number = 0;
    // Reads the digits at the front and ignores what follows. Text that doesn't start with a
    // number, or a number too large, leaves 0.
    std::from_chars(text.data(), text.data() + text.size(), number);
    return number;
}

// Collects the calls of one workflow after the other, the first one of each type between the same two.
class Calls {
public:
    Calls(const NodeTypes& types, const RouteMap& routes, const std::set<std::int64_t>& known)
        : types_(types), routes_(routes), known_(known) {}

    // May be called for one workflow after another: the edges and the memory of those already seen
    // grow together.
    void AddFrom(std::int64_t source, const WorkflowData& document) {
        for (const AppData& app : document.apps)
            for (const NodeSetting& setting : types_.Traits(app.template_).settings) AddSetting(source, setting, app);
    }

    std::vector<RelationEdge> edges;

private:
    void AddSetting(std::int64_t source, const NodeSetting& setting, const AppData& app) {
        // The setting holds an id. One that is not in known_, such as 0 for text without a number,
        // gives no edge. Unlike an address, an id that names the calling workflow itself is kept
        // and shows up as a cycle of one.
        if (setting.calls == "sub_workflow") {
            const std::int64_t target = GetInt64FromParam(app, setting.key);
            if (known_.contains(target)) Add(source, target, "sub_workflow", app);
        } else if (setting.calls == "api_request") {
            // Must live as long as the views cut from it. Only the first address in the setting
            // counts, and if there is none, the empty path matches no route.
            const std::string url = GetStringFromParam(app, setting.key);
            std::string_view rest = url;
            AddPath(source, NextApiPath(rest), "api_request", app);
        } else if (setting.calls == "script_call") {
            const json::Value* code = app.parameters.if_contains(setting.key);
            // The setting is either one script or a list of them, and each script in a list is
            // searched on its own.
            if (!code || !code->is_array()) return AddScript(source, GetStringFromParam(app, setting.key), app);
            for (const json::Value& script : code->get_array()) AddScript(source, TextOf(script), app);
        }
    }

    void AddScript(std::int64_t source, std::string_view script, const AppData& app) {
        // Searches plain text without understanding the script, so an address in a comment of the
        // script counts as a call too.
        for (std::string_view path = NextApiPath(script); !path.empty(); path = NextApiPath(script))
            AddPath(source, path, "script_call", app);
    }

    // A workflow that calls its own address is not shown as a relation.
    void AddPath(std::int64_t source, std::string_view path, std::string_view type, const AppData& app) {
        // People copy encoded addresses.
        const auto route = routes_.find(http::DecodePercent(path).value_or(std::string(path)));
        // An address that isn't published in the project adds nothing. The host in front of the
        // path plays no part in the comparison.
        if (route != routes_.end() && route->second != source) Add(source, route->second, type, app);
    }

    void Add(std::int64_t source, std::int64_t target, std::string_view type, const AppData& app) {
        // Two nodes that call the same workflow in the same way give one edge, which names the
        // first of them. If one uses the id and the other the address, there are two edges. The
        // set keeps the type as a view, which is fine because callers pass literals.
        if (!seen_.emplace(source, target, type).second) return;
        edges.push_back({.source = source,
                         .target = target,
                         .type = std::string(type),
                         .nodeName = app.name,
                         .nodeInstId = app.instId,
                         .nodeTemplate = app.template_});
    }

    const NodeTypes& types_;
    const RouteMap& routes_;
    const std::set<std::int64_t>& known_;
    std::set<std::tuple<std::int64_t, std::int64_t, std::string_view>> seen_;
};

// Whether it calls another workflow, so far as can be told without the database.
bool MayCall(const AppData& app, const NodeTypes& types) {
    // A cheap test that spares the database. It may say yes where no edge comes of it, for
    // instance for an address that is not published. A list of scripts is searched as one JSON
    // text.
    return std::ranges::any_of(types.Traits(app.template_).settings, [&](const NodeSetting& setting) {
        if (setting.calls.empty()) return false;
        return setting.calls == "sub_workflow" ||
               GetStringFromParam(app, setting.key).find(kApiPath) != std::string::npos;
    });
}

// Whether only a run knows which workflow it calls.
bool CallsByExpression(const AppData& app, const NodeTypes& types) {
    // The id is worked out during a run, so AddSetting can't find the target in the stored text.
    // AsksModel therefore takes such a node as one that may ask a model.
    return std::ranges::any_of(types.Traits(app.template_).settings, [&](const NodeSetting& setting) {
        return setting.calls == "sub_workflow" && ParseTemplate(GetStringFromParam(app, setting.key)).HasExpressions();
    });
}

// A depth-first search that marks the calls which lead back to a workflow on the current path.
class Cycles {
public:
    explicit Cycles(const std::vector<RelationEdge>& edges) {
        // Copies just the targets, so the graph's edges can be marked later while this object is
        // still in use.
        for (const RelationEdge& edge : edges) calls_[edge.source].push_back(edge.target);
    }

    // Keeps its path in way_ instead of calling itself, so a long chain of calls can't use up the
    // stack. With the calls 1 to 2, 2 to 3 and 3 to 2, the path is 1, 2, 3 when 2 turns up again
    // at position 1. Then 2 and 3 are marked and 1 is not. Later visits skip what earlier ones
    // have seen.
    void Visit(std::int64_t start) {
        if (visited_.contains(start)) return;
        Enter(start);
        while (!way_.empty()) {
            Step& step = way_.back();
            // A workflow without calls gets an empty list here, and so is finished at once.
            const auto& targets = calls_[step.workflow];
            if (step.next == targets.size()) {
                visited_[step.workflow] = kDone;
                way_.pop_back();
                continue;
            }
            // Steps on to the next call before Enter, whose push_back may move the steps in memory
            // and leave `step` dangling.
            const std::int64_t target = targets[step.next++];
            const auto seen = visited_.find(target);
            if (seen == visited_.end()) Enter(target);
            else if (seen->second != kDone) Mark(seen->second);
        }
    }

    std::set<std::int64_t> workflows;
    std::set<std::pair<std::int64_t, std::int64_t>> edges;

private:
    struct Step {
        std::int64_t workflow;
        std::size_t next;  // among its calls
    };
    // The largest possible value, which no position on the path reaches.
    static constexpr std::size_t kDone = static_cast<std::size_t>(-1);

    void Enter(std::int64_t workflow) {
        // The size before the push is the position that the workflow is about to get, so these two
        // lines must keep their order.
        visited_[workflow] = way_.size();
        way_.push_back({workflow, 0});
    }

    // The last workflow on the current path calls the one at `first`.
    void Mark(std::size_t first) {
        // Each workflow from `first` on is joined to the one behind it, and the last one back to
        // `first`. If `first` is itself the last, this gives the single edge of a workflow that
        // calls itself.
        for (std::size_t at = first; at < way_.size(); ++at) {
            workflows.insert(way_[at].workflow);
            edges.emplace(way_[at].workflow, way_[at + 1 < way_.size() ? at + 1 : first].workflow);
        }
    }

    std::unordered_map<std::int64_t, std::vector<std::int64_t>> calls_;
    std::unordered_map<std::int64_t, std::size_t> visited_;  // its position on the current path, or kDone
    std::vector<Step> way_;
};

// Goes down into lists of lists. Blanks around a stored name are ignored, but `person` is compared
// as given, so the caller must pass it trimmed.
bool Names(const json::Value& people, std::string_view person) {
    if (const json::Array* list = people.if_array())
        return std::ranges::any_of(*list, [&](const json::Value& one) { return Names(one, person); });
    return people.is_string() && base::Trim(people.get_string()) == person;
}

bool Names(const AppData& app, const NodeTypes& types, std::string_view person) {
    return std::ranges::any_of(types.Traits(app.template_).settings, [&](const NodeSetting& setting) {
        // Other kinds of settings are passed over, even if the name happens to stand in them.
        const json::Value* value = setting.kind == "people" ? app.parameters.if_contains(setting.key) : nullptr;
        return value && Names(*value, person);
    });
}

// A tool is a number on a path that leads to it.
bool HasTool(const AppData& app, const NodeTypes& types, std::int64_t tool) {
    // The setting is a list of paths, so in [[1,7],[2]] the tool 7 is found in the first. It may
    // stand anywhere on its path. The number as text, "7", doesn't match here, unlike in Chooses.
    const auto leads_there = [&](const json::Value& path) {
        return path.is_array() && std::ranges::find(path.get_array(), json::Value(tool)) != path.get_array().end();
    };
    return std::ranges::any_of(types.Traits(app.template_).settings, [&](const NodeSetting& setting) {
        const json::Value* value = setting.kind == "mcp-tools" ? app.parameters.if_contains(setting.key) : nullptr;
        return value && value->is_array() && std::ranges::any_of(value->get_array(), leads_there);
    });
}

// A number, the same as text, or a list of such.
bool Chooses(const json::Value& value, std::int64_t id) {
    if (const json::Array* list = value.if_array())
        return std::ranges::any_of(*list, [&](const json::Value& one) { return Chooses(one, id); });
    // Compares as text, so that for the id 5 the values 5, " 5 " and [4,"5"] all match, but "05"
    // doesn't.
    const std::string number = std::to_string(id);
    return value.is_string() ? base::Trim(value.get_string()) == number : json::Text(value) == number;
}

bool HasKnowledge(const AppData& app, const NodeTypes& types, std::int64_t knowledge) {
    return std::ranges::any_of(types.Traits(app.template_).settings, [&](const NodeSetting& setting) {
        // Both kinds can share one test, because Chooses takes a single value as well as a list.
        const bool is_choice = setting.kind == "knowledge" || setting.kind == "knowledges";
        const json::Value* value = is_choice ? app.parameters.if_contains(setting.key) : nullptr;
        return value && Chooses(*value, knowledge);
    });
}

template <class Test>
std::vector<NamedNode> NodesThat(storage::Databases& databases, std::string_view project, const Test& test) {
    // One entry for each matching node, so a workflow can appear several times. The order is that
    // of the workflow ids, then that of the nodes in the document.
    std::vector<NamedNode> found;
    databases.Main().Read([&](storage::Connection& connection) {
        ForEachRow(connection, project, [&](const Row& row) {
            for (const AppData& app : DocumentOf(row).apps)
                if (test(app)) found.push_back({row.name, app.name});
        });
    });
    return found;
}

void AddDegrees(WorkflowRelationGraph& graph) {
    // Counts edges, not neighbours: two workflows joined by an id and by an address count twice.
    // One that calls only itself has 1 and 1, so it is neither an entry nor isolated.
    std::unordered_map<std::int64_t, std::int64_t> in;
    std::unordered_map<std::int64_t, std::int64_t> out;
    for (const RelationEdge& edge : graph.edges) {
        ++out[edge.source];
        ++in[edge.target];
    }
    for (RelationNode& node : graph.nodes) {
        // A workflow without edges is not in the maps yet, and the lookup gives it 0.
        node.inDegree = in[node.workflowId];
        node.outDegree = out[node.workflowId];
        node.isEntry = node.inDegree == 0 && node.outDegree > 0;
        node.isIsolated = node.inDegree == 0 && node.outDegree == 0;
    }
}

void AddCycles(WorkflowRelationGraph& graph) {
    Cycles cycles(graph.edges);
    // Starts from every workflow, as no single one need lead to all the others.
    for (const RelationNode& node : graph.nodes) cycles.Visit(node.workflowId);
    for (RelationNode& node : graph.nodes) node.inCycle = cycles.workflows.contains(node.workflowId);
    for (RelationEdge& edge : graph.edges) edge.inCycle = cycles.edges.contains({edge.source, edge.target});
    // This is the number of different calls marked as part of a cycle: two workflows that call
    // each other give 2. Edges of different types between the same two are all marked but count
    // once.
    graph.cycleCount = static_cast<std::int64_t>(cycles.edges.size());
}

}  // namespace

WorkflowRelationGraph GetWorkflowRelationGraph(storage::Databases& databases, const NodeTypes& types,
                                               std::string_view project) {
    WorkflowRelationGraph graph;
    databases.Main().Read([&](storage::Connection& connection) {
        const RouteMap routes = ReadRoutes(connection, project);
        // The ids have to be complete before the first document is searched, since a workflow can
        // call one with a higher id that ForEachRow reaches only later.
        const auto ids = connection.List<std::int64_t>("select id from workflow where project=? order by id", project);
        const std::set<std::int64_t> known(ids.begin(), ids.end());
        Calls calls(types, routes, known);
        ForEachRow(connection, project, [&](const Row& row) {
            graph.nodes.push_back({row.id, row.name, row.enabled, row.triggerApp});
            calls.AddFrom(row.id, DocumentOf(row));
        });
        // The edges are moved out only after the last row, and the degrees and cycles below need
        // them complete.
        graph.edges = std::move(calls.edges);
    });
    AddDegrees(graph);
    AddCycles(graph);
    return graph;
}

// True if a node of the document, or of a workflow that it reaches through calls, has a modelText
// or picks its target by an expression. The cheap answers come first: the document itself, then
// whether it can call anything, and the database last.
bool AsksModel(storage::Databases& databases, const NodeTypes& types, std::string_view project,
               const WorkflowData& document) {
    const auto asks_itself = [&](const WorkflowData& one) {
        return std::ranges::any_of(one.apps, [&](const AppData& app) {
            return !types.Traits(app.template_).modelText.empty() || CallsByExpression(app, types);
        });
    };
    if (asks_itself(document)) return true;
    if (std::ranges::none_of(document.apps, [&](const AppData& app) { return MayCall(app, types); })) return false;
    return databases.Main().Read([&](storage::Connection& connection) {
        const RouteMap routes = ReadRoutes(connection, project);
        const auto ids = connection.List<std::int64_t>("select id from workflow where project=?", project);
        const std::set<std::int64_t> known(ids.begin(), ids.end());
        Calls calls(types, routes, known);
        // The document is passed in and not read from a row, so 0 stands for it as the source. If
        // it calls its own stored workflow by address, this call is followed too, since that id is
        // not 0.
        calls.AddFrom(0, document);
        std::set<std::int64_t> seen;
        // The edges serve as the queue and grow while the loop runs, because AddFrom appends to
        // them. So it needs an index and a copy of the target: an iterator or a reference could
        // dangle.
        for (std::size_t next = 0; next < calls.edges.size(); ++next) {
            const std::int64_t called = calls.edges[next].target;
            // Looks at each workflow once, which also ends the loop when workflows call each other
            // in a circle.
            if (!seen.insert(called).second) continue;
            const std::optional<Row> row = connection.Find<Row>("where id=?", called);
            // A workflow that is no longer there can't ask a model, so the search goes on with the
            // next one.
            if (!row) continue;
            const WorkflowData other = DocumentOf(*row);
            if (asks_itself(other)) return true;
            calls.AddFrom(called, other);
        }
        return false;
    });
}

std::vector<WorkflowName> GetWorkflowsNaming(storage::Databases& databases, const NodeTypes& types,
                                             std::string_view project, std::string_view person) {
    std::vector<WorkflowName> found;
    databases.Main().Read([&](storage::Connection& connection) {
        ForEachRow(connection, project, [&](const Row& row) {
            // A workflow is listed once, however many of its nodes name the person.
            const WorkflowData document = DocumentOf(row);
            if (std::ranges::any_of(document.apps, [&](const AppData& app) { return Names(app, types, person); }))
                found.push_back({row.id, row.name});
        });
    });
    return found;
}

std::vector<NamedNode> GetNodesWithTool(storage::Databases& databases, const NodeTypes& types, std::string_view project,
                                        std::int64_t tool) {
    return NodesThat(databases, project, [&](const AppData& app) { return HasTool(app, types, tool); });
}

std::vector<NamedNode> GetNodesWithKnowledge(storage::Databases& databases, const NodeTypes& types,
                                             std::string_view project, std::int64_t knowledge) {
    return NodesThat(databases, project, [&](const AppData& app) { return HasKnowledge(app, types, knowledge); });
}

}  // namespace workflows
