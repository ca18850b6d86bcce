#pragma once

#include <memory>
#include <span>
#include <string>
#include <string_view>
#include <variant>
#include <vector>

#include "workflows/document/document.h"
#include "workflows/document/expression.h"
#include "workflows/document/graph.h"
#include "workflows/document/node_types.h"

namespace workflows {

// A document prepared for running: its graph, and its parameters with their expressions found. It never changes and is
// shared by all runs of the same document.
class Definition {
public:
    static constexpr int kUnknown = Graph::kUnknown;

    // A parameter that holds expressions. The others are taken as they stand.
    struct Parameter {
        struct Element {
            json::Value value;  // as it stands
            Template text;      // what to take instead: a text with expressions; without pieces: there is none
            std::vector<std::pair<std::string, Template>> members;  // texts with expressions inside an object `value`
        };
        std::string key;
        std::variant<Template, std::vector<Element>> value;
    };

    // A join to which a branch can come from a node, without a new pass of a circle around both.
    struct JoinAhead {
        int join = kUnknown;
        bool onlyAfterFailure = false;
    };

    struct Node {
        const AppData* app = nullptr;
        const NodeType* type = nullptr;
        std::vector<int> next;        // by `connections`; kUnknown where an id names no node
        std::vector<int> previous;    // the nodes that connect to this one, each once
        int catcher = kUnknown;       // where its failure leads, if its policy catches one
        bool isJoin = false;          // more than one connection leads here, or one and a caught failure
        bool joinsFailures = false;   // a caught failure that leads here is one of several branches
        bool isInLoop = false;        // it can reach itself, or a failure in a circle leads here and back into it
        int entry = kUnknown;         // where the innermost circle around it begins each pass, if one node says so
        int outerEntry = kUnknown;    // of such an entry: that of the next circle around its own
        bool isAfterFailure = false;  // no start leads here, only a failure does
        bool isInputRead = false;     // an expression reads the settings of one of its steps, or may
        // The parameters as a step sees them: expressions still unresolved, an empty list as null.
        json::Object parameters;
        std::vector<Parameter> expressions;
        std::vector<JoinAhead> joinsAhead;  // in the order of the joins
        Template stopValue1;
        Template stopValue2;
    };

    Definition(WorkflowData document, const NodeTypes& types);
    Definition(const Definition&) = delete;

    const WorkflowData& Document() const { return document_; }
    const std::vector<Node>& Nodes() const { return nodes_; }
    const Node& At(int node) const { return nodes_[static_cast<std::size_t>(node)]; }
    // The first node with this id, or kUnknown.
    int Find(std::string_view inst_id) const { return graph_.Find(inst_id); }
    // Where a run begins: at the node with this id, else at the live start. Throws Error "can not find start app".
    int StartNode(std::string_view inst_id) const;
    // The last node whose kind catches errors, or kUnknown.
    int ErrorTrigger() const { return error_trigger_; }
    // Whether one node comes behind another in the same pass of its circle: it can be reached from there, also by a
    // caught failure, without a new pass. In a circle without an entry, nobody can tell.
    bool IsBehind(int node, int other) const;
    // Whether a circle that is entered at `entry` goes through this node.
    bool IsInCircle(int node, int entry) const;
    // Whether any node waits for branches that lead to it.
    bool HasJoins() const { return has_joins_; }
    // Whether a run may start beside an open one. The live start may forbid it by its setting "allow_repeated".
    bool AllowsRepeatedRuns() const;
    std::size_t Bytes() const { return bytes_; }  // a rough measure of its memory

private:
    void MarkAfterFailure();
    void AddFailuresToCircles();
    void JoinFailures();
    void FindJoinsAhead();
    void MarkReadInputs();
    void MarkReadInputs(const Template& text);
    // By connections and by caught failures.
    std::vector<std::vector<int>> AllWays() const;
    // The nodes from which branches can come to a join without a new pass of a circle around it. `failing` has for each
    // node those whose caught failures lead to it, or nothing if they don't count.
    std::vector<bool> NodesBefore(int join, std::span<const std::vector<int>> failing) const;
    // Adds what these nodes lead to, by connections and by caught failures. No way goes on from what was `reached`.
    std::vector<bool> ReachedFrom(std::vector<int> nodes, std::vector<bool> reached) const;

    const WorkflowData document_;
    const Graph graph_;
    std::vector<Node> nodes_;
    int live_start_ = kUnknown;
    int error_trigger_ = kUnknown;
    bool has_joins_ = false;
    std::size_t bytes_ = 0;
};

using DefinitionPtr = std::shared_ptr<const Definition>;

}  // namespace workflows
