/*
 * Turns a workflow document into nodes that runs can query without parsing again: neighbours,
 * circles, joins, and the parameters that hold expressions. The constructor fills each node from
 * its app and the graph, then makes several passes over all nodes, some of which build on marks
 * left by earlier ones. Two kinds of walks recur: by connections alone, and by connections
 * together with caught failures, which lead from a node to its catcher. The queries at the end
 * change nothing and rest on these marks, above all on the entries of circles.
 */
#include "workflows/document/definition.h"

#include <algorithm>
#include <optional>
#include <utility>

#include "base/error.h"
#include "workflows/document/circles.h"
#include "workflows/document/live_start.h"

namespace workflows {
namespace {

using Parameter = Definition::Parameter;

// Expressions stand in texts, in texts of a list, and in texts of a list's objects; nowhere deeper.
std::optional<Parameter> FindExpressions(std::string_view key, const json::Value& value) {
    if (value.is_string()) {
        Template text = ParseTemplate(value.get_string());
        if (!text.HasExpressions()) return std::nullopt;
        return Parameter{std::string(key), std::move(text)};
    }
    if (!value.is_array()) return std::nullopt;
    std::vector<Parameter::Element> elements;
    bool found = false;
    // Each item gets an element, even without expressions, so that the places in `elements` match
    // those in the list. A list in which nothing is found is dropped as a whole below.
    for (const json::Value& item : value.get_array()) {
        auto& element = elements.emplace_back();
        element.value = item;
        if (item.is_string()) {
            Template text = ParseTemplate(item.get_string());
            if (text.HasExpressions()) element.text = std::move(text);
        } else if (item.is_object()) {
            for (const auto& member : item.get_object()) {
                if (!member.value().is_string()) continue;
                Template text = ParseTemplate(member.value().get_string());
                if (text.HasExpressions()) element.members.emplace_back(member.key(), std::move(text));
            }
        }
        found = found || !element.text.pieces.empty() || !element.members.empty();
    }
    if (!found) return std::nullopt;
    return Parameter{std::string(key), std::move(elements)};
}

// The id is empty unless the policy is "catch" and a branch is given. A branch that isn't a string
// is taken by its JSON text, so the number 5 names the node "5".
std::string CatcherId(const AppData& app) {
    const json::Value* const branch = app.parameters.if_contains("exception_branch");
    if (app.errorHandler.operation != "catch" || !branch) return {};
    return branch->is_string() ? std::string(branch->get_string()) : json::Text(*branch);
}

// Goes down through lists and objects. For ["ab"] it gives twice the size of a value, once for the
// list and once for its item, plus 2 for the characters.
std::size_t Measure(const json::Value& value) {
    std::size_t bytes = sizeof(value);
    if (value.is_string()) bytes += value.get_string().size();
    else if (value.is_array())
        for (const json::Value& element : value.get_array()) bytes += Measure(element);
    else if (value.is_object())
        for (const auto& member : value.get_object())
            bytes += 2 * sizeof(void*) + member.key().size() + Measure(member.value());
    return bytes;
}

}  // namespace

// The order of the members matters here: `graph_` and the size of `nodes_` are taken from
// `document_`, not from the parameter, which has been moved from. Nodes keep pointers into
// `document_.apps`, which stay valid because `document_` is const and a definition can't be
// copied.
Definition::Definition(WorkflowData document, const NodeTypes& types)
    : document_(std::move(document)), graph_(document_.apps), nodes_(document_.apps.size()) {
    // Counts connections, not nodes: two from the same node to one target make 2 here but a single
    // item in its `previous`.
    std::vector<int> arrivals(nodes_.size(), 0);
    bytes_ =
        sizeof(*this) + document_.inputSchema.size() + document_.outputSchema.size() + document_.triggerData.size();
    for (const StickyNote& note : document_.stickyNotes) bytes_ += sizeof(note) + note.content.size();

    for (std::size_t at = 0; at < nodes_.size(); ++at) {
        Node& node = nodes_[at];
        const AppData& app = document_.apps[at];
        node.app = &app;
        node.type = &types.Traits(app.template_);
        node.next = graph_.next[at];
        node.isInLoop = graph_.inLoop[at];
        node.catcher = Find(CatcherId(app));
        for (const int to : node.next) {
            if (to == kUnknown) continue;
            auto& previous = nodes_[static_cast<std::size_t>(to)].previous;
            // Nodes are handled in rising order, so a repeated origin can only be the last one
            // added. Connections from nodes 0, 0 and 2 give {0, 2}.
            if (previous.empty() || previous.back() != static_cast<int>(at)) previous.push_back(static_cast<int>(at));
            ++arrivals[static_cast<std::size_t>(to)];
        }
        // A copy, because the loop below replaces empty lists by null while the document keeps
        // them.
        node.parameters = app.parameters;
        for (auto& parameter : node.parameters) {
            json::Value& value = parameter.value();
            if (auto found = FindExpressions(parameter.key(), value)) node.expressions.push_back(std::move(*found));
            else if (value.is_array() && value.get_array().empty()) value = nullptr;
            bytes_ += 3 * Measure(value);
        }
        node.stopValue1 = ParseTemplate(app.loopHandler.stopCond.value1);
        node.stopValue2 = ParseTemplate(app.loopHandler.stopCond.value2);
        if (node.type->catchesErrors) error_trigger_ = static_cast<int>(at);
        has_joins_ = has_joins_ || node.type->joins;
        bytes_ +=
            sizeof(node) + sizeof(app) + app.desc.size() + app.ico.size() + 3 * node.next.size() * sizeof(std::string);
    }
    // Needs a loop of its own, since later nodes may connect to earlier ones and the counts are
    // final only now.
    for (std::size_t at = 0; at < nodes_.size(); ++at) nodes_[at].isJoin = arrivals[at] > 1;
    if (const AppData* const start = LiveStart(document_, types))
        live_start_ = static_cast<int>(start - document_.apps.data());
    // Without a loop no circle exists, and all entries stay kUnknown.
    if (std::ranges::find(graph_.inLoop, true) != graph_.inLoop.end()) {
        const Circles circles = FindCircles(graph_.next, live_start_);
        for (std::size_t at = 0; at < nodes_.size(); ++at) {
            nodes_[at].entry = circles.entry[at];
            nodes_[at].outerEntry = circles.outerEntry[at];
        }
    }
    // The order counts: the next two passes read isAfterFailure, and FindJoinsAhead needs the
    // entries that AddFailuresToCircles completes.
    MarkAfterFailure();
    AddFailuresToCircles();
    JoinFailures();
    FindJoinsAhead();
    MarkReadInputs();
}

// Looks at every text that may hold expressions: whole parameters, items of lists, members of
// objects in lists, and both sides of the stop condition.
void Definition::MarkReadInputs() {
    for (std::size_t at = 0; at < nodes_.size(); ++at) {
        for (const Parameter& parameter : At(static_cast<int>(at)).expressions) {
            if (const Template* text = std::get_if<Template>(&parameter.value)) MarkReadInputs(*text);
            else
                for (const Parameter::Element& element : std::get<1>(parameter.value)) {
                    MarkReadInputs(element.text);
                    for (const auto& [key, member] : element.members) MarkReadInputs(member);
                }
        }
        MarkReadInputs(nodes_[at].stopValue1);
        MarkReadInputs(nodes_[at].stopValue2);
    }
}

// "node.parameters.code", "node", which is all of it, and patterns such as "node.*.code".
void Definition::MarkReadInputs(const Template& text) {
    for (const Template::Piece& piece : text.pieces) {
        if (!piece.isExpression) continue;
        const std::string_view path = piece.text;
        const std::string_view id = path.substr(0, path.find('.'));
        // The limit keeps substr from throwing when there is no dot. For "b" the rest is empty,
        // which means the whole node; for "b.parameters.code" it is "parameters.code".
        const std::string_view rest = path.substr(std::min(id.size() + 1, path.size()));
        const std::string_view member = rest.substr(0, rest.find('.'));
        // Another member, as in "b.output.x", doesn't touch the settings. One with a star might
        // match "parameters", so it counts as reading them.
        if (!member.empty() && member != "parameters" && member.find('*') == member.npos) continue;
        if (const int node = Find(id); node != kUnknown) nodes_[static_cast<std::size_t>(node)].isInputRead = true;
        // A pattern in place of the id may match any node, so all are marked rather than one
        // missed.
        if (id.find('*') != id.npos)
            for (Node& node : nodes_) node.isInputRead = true;
    }
}

// Assumes the mark for all nodes but the starts, then clears it along the connections. A node to
// which nothing leads at all therefore keeps it, too. As exchange returns true only once for a
// node, the walk ends in circles as well.
void Definition::MarkAfterFailure() {
    std::vector<int> reached;
    for (std::size_t at = 0; at < nodes_.size(); ++at) {
        nodes_[at].isAfterFailure = !nodes_[at].type->starts;
        if (nodes_[at].type->starts) reached.push_back(static_cast<int>(at));
    }
    while (!reached.empty()) {
        const Node& node = At(reached.back());
        reached.pop_back();
        for (const int to : node.next)
            if (to != kUnknown && std::exchange(nodes_[static_cast<std::size_t>(to)].isAfterFailure, false))
                reached.push_back(to);
    }
}

std::vector<std::vector<int>> Definition::AllWays() const {
    std::vector<std::vector<int>> ways = graph_.next;
    for (std::size_t at = 0; at < nodes_.size(); ++at) ways[at].push_back(nodes_[at].catcher);
    return ways;
}

// What only a failure leads to is part of the circle into which the run comes back from there.
void Definition::AddFailuresToCircles() {
    // Starts again with failures as further ways, but changes only nodes that no start leads to;
    // the others keep the entries found by connections alone. If start -> pick -> get -> put ->
    // pick is a circle and the failure of get leads to r and on to put, then r gets the entry pick
    // and counts as in the loop.
    if (std::ranges::none_of(nodes_, &Node::isAfterFailure) || std::ranges::none_of(nodes_, &Node::isInLoop)) return;
    const Circles circles = FindCircles(AllWays(), live_start_);
    // Circles that only failures close have no passes.
    const auto begins_pass = [&](int node) {
        const auto at = static_cast<std::size_t>(node);
        // An entry counts if it is in a loop by connections alone. If a start leads to it, it must
        // also have been an entry before failures were added. The loop below changes `entry` only
        // for nodes after a failure, where it isn't asked, so the order of nodes has no effect.
        return graph_.inLoop[at] && circles.entry[at] == node && (At(node).isAfterFailure || At(node).entry == node);
    };
    // Skips circles that don't count and goes outwards to the nearest one that does, or to
    // kUnknown.
    const auto find_around = [&](int entry) {
        while (entry != kUnknown && !begins_pass(entry)) entry = circles.outerEntry[static_cast<std::size_t>(entry)];
        return entry;
    };
    for (std::size_t at = 0; at < nodes_.size(); ++at) {
        Node& node = nodes_[at];
        if (!node.isAfterFailure) continue;
        node.entry = find_around(circles.entry[at]);
        if (node.entry == static_cast<int>(at)) node.outerEntry = find_around(circles.outerEntry[at]);
        node.isInLoop = node.isInLoop || node.entry != kUnknown;
    }
}

// What a circle leads to may run in each of its passes, and begins for each failure.
void Definition::JoinFailures() {
    if (std::ranges::all_of(nodes_, [](const Node& node) { return node.catcher == kUnknown; })) return;
    // Here circles closed by a failure count, too: a node whose failure leads back to an earlier
    // one makes it run again.
    const std::vector<bool> loops = FindLoops(AllWays());
    std::vector<int> repeated;
    for (std::size_t at = 0; at < nodes_.size(); ++at)
        if (loops[at]) repeated.push_back(static_cast<int>(at));
    // ReachedFrom doesn't mark the nodes it begins with, but each of these is in a loop and so is
    // reached from itself.
    const std::vector<bool> may_repeat = ReachedFrom(std::move(repeated), std::vector<bool>(nodes_.size()));
    for (const Node& node : nodes_) {
        if (node.catcher == kUnknown || may_repeat[static_cast<std::size_t>(node.catcher)]) continue;
        Node& next = nodes_[static_cast<std::size_t>(node.catcher)];
        // Where only failures lead, each failure begins its own branch and there is nothing to
        // wait for. Otherwise the failure meets a branch that comes by connections.
        if (!next.isAfterFailure) next.isJoin = next.joinsFailures = true;
    }
}

// The nodes given at first are marked only if a way leads back to them. Marking a node beforehand
// closes it, which IsBehind uses to end the walk at an entry.
std::vector<bool> Definition::ReachedFrom(std::vector<int> nodes, std::vector<bool> reached) const {
    const auto reach = [&](int to) {
        if (to == kUnknown || reached[static_cast<std::size_t>(to)]) return;
        reached[static_cast<std::size_t>(to)] = true;
        nodes.push_back(to);
    };
    while (!nodes.empty()) {
        const Node& from = At(nodes.back());
        nodes.pop_back();
        reach(from.catcher);
        for (const int to : from.next) reach(to);
    }
    return reached;
}

// Climbs from the innermost circle outwards by the entries. If x is in a circle entered at i, and
// that one lies in a circle entered at o, both i and o give true for x.
bool Definition::IsInCircle(int node, int entry) const {
    int around = At(node).entry;
    while (around != kUnknown && around != entry) around = At(around).outerEntry;
    return around != kUnknown;
}

void Definition::FindJoinsAhead() {
    if (!has_joins_) return;
    // The nodes whose caught failures lead to each one.
    std::vector<std::vector<int>> failing(nodes_.size());
    for (std::size_t at = 0; at < nodes_.size(); ++at)
        if (nodes_[at].catcher != kUnknown)
            failing[static_cast<std::size_t>(nodes_[at].catcher)].push_back(static_cast<int>(at));
    for (int join = 0; join < static_cast<int>(nodes_.size()); ++join) {
        if (!At(join).type->joins) continue;
        // The first walk ignores failures and the second follows them as well. What only the
        // second finds can reach the join by a caught failure alone.
        const std::vector<bool> usual = NodesBefore(join, {});
        const std::vector<bool> all = NodesBefore(join, failing);
        for (std::size_t at = 0; at < nodes_.size(); ++at)
            if (all[at]) nodes_[at].joinsAhead.push_back({.join = join, .onlyAfterFailure = !usual[at]});
    }
}

std::vector<bool> Definition::NodesBefore(int join, std::span<const std::vector<int>> failing) const {
    std::vector<bool> found(nodes_.size());
    std::vector<int> ways{join};
    const auto come_from = [&](const std::vector<int>& previous) {
        for (const int from : previous) {
            if (found[static_cast<std::size_t>(from)]) continue;
            found[static_cast<std::size_t>(from)] = true;
            // The entry of a circle that also holds the join is found itself, but the walk doesn't
            // go on behind it: whatever comes from there, from the last pass or from outside,
            // begins a new pass.
            const bool begins_pass = At(from).entry == from && IsInCircle(join, from);
            if (from != join && !begins_pass) ways.push_back(from);
        }
    };
    while (!ways.empty()) {
        const int to = ways.back();
        ways.pop_back();
        come_from(At(to).previous);
        if (!failing.empty()) come_from(failing[static_cast<std::size_t>(to)]);
    }
    return found;
}

bool Definition::IsBehind(int node, int other) const {
    const int entry = At(other).entry;
    // Reaching the entry means a new pass, so it is never behind a node of its circle. The check
    // must come first, as the entry is marked as reached below and would otherwise give true.
    if (node == other || node == entry || (At(other).isInLoop && entry == kUnknown)) return false;
    std::vector<bool> closed(nodes_.size());
    if (entry != kUnknown) closed[static_cast<std::size_t>(entry)] = true;
    return ReachedFrom({other}, std::move(closed))[static_cast<std::size_t>(node)];
}

// Forbids only if the kind of the live start has the setting and its parameter is present with a
// value other than true or "true"; so false and "false" both forbid. A missing parameter allows.
bool Definition::AllowsRepeatedRuns() const {
    constexpr std::string_view kKey = "allow_repeated";
    if (live_start_ == kUnknown) return true;
    const Node& start = At(live_start_);
    if (std::ranges::find(start.type->settings, kKey, &NodeSetting::key) == start.type->settings.end()) return true;
    const json::Value* allowed = start.app->parameters.if_contains(kKey);
    return !allowed || *allowed == true || *allowed == "true";
}

// A given id may name any node, not just a start. If it names none, this throws instead of falling
// back to the live start.
int Definition::StartNode(std::string_view inst_id) const {
    const int start = inst_id.empty() ? live_start_ : Find(inst_id);
    if (start == kUnknown) throw base::Error(base::codes::kInvalidParams, "can not find start app");
    return start;
}

}  // namespace workflows
