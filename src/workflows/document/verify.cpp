/*
 * Checks a workflow document part by part and throws at the first fault. VerifyWorkflow puts its
 * arguments into a Check and runs the parts in a fixed order: members of the raw JSON, nodes,
 * engine, starting nodes, connections. Faults are not collected, so this order decides which one
 * the user reads about when there are several. VerifyEngine and SuitsFast can be called alone, and
 * Check uses the same two, so both ways give the same answer.
 */
#include "workflows/document/verify.h"

#include <algorithm>
#include <initializer_list>
#include <string>
#include <unordered_set>

#include "base/reason.h"
#include "base/text/utf8.h"
#include "base/text/values.h"
#include "workflows/document/graph.h"

namespace workflows {
namespace {

constexpr std::size_t kMaxId = 100;  // in characters; MySQL can store no longer one with a run

// Keeps references and a view, so it must not outlive the arguments of VerifyWorkflow. Its methods
// return nothing: coming back without an exception means that no fault was found.
class Check {
public:
    Check(const WorkflowData& document, const NodeTypes& types, const IsCustomKind& is_custom,
          const config::Catalogues& texts, std::string_view language)
        : document_(document), types_(types), is_custom_(is_custom), texts_(texts), language_(language) {}

    // Looks at the JSON and not at the document, because a missing "desc" is a fault while an
    // empty one is fine.
    void Members(const json::Object& body) const {
        for (const std::string_view member : {"name", "desc", "engine", "apps"})
            if (!json::Find(body, member))
                base::ThrowInvalid(fmt::format("{} {}", member, Text("notice_field_is_required")));
    }

    void Nodes() const {
        // The views point into the ids and kinds of the document, which stays unchanged during the
        // check.
        std::unordered_set<std::string_view> seen;
        std::unordered_set<std::string_view> custom;
        for (const AppData& app : document_.apps) {
            // An id of blanks counts as not set. Apart from this test the id is used as it stands,
            // so "a" and " a" are two different ids.
            if (base::Trim(app.instId).empty()) base::ThrowInvalid(Text("notice_inst_field_not_set", {app.name}));
            // Cutting the id to the limit and comparing tells whether it fits: 100 letters come
            // back unchanged, of 101 the last is lost and the two differ.
            if (base::FirstCharacters(app.instId, kMaxId) != app.instId)
                base::ThrowInvalid(Text("notice_inst_id_too_long", {app.name, std::to_string(kMaxId)}));
            // The descriptions are asked first. A custom kind is remembered once it is confirmed,
            // so is_custom_ runs once for a kind, however many nodes use it.
            if (!types_.Find(app.template_) && !custom.contains(app.template_)) {
                if (!is_custom_(app.template_))
                    base::ThrowInvalid(Text("notice_template_invalid", {app.name, app.template_}));
                custom.insert(app.template_);
            }
            // The insertion is also the test: it reports false if an earlier node has the same id.
            if (!seen.insert(app.instId).second)
                base::ThrowInvalid(Text("notice_app_not_unique", {app.name, app.instId}));
            // Counts the entries, not the different targets: two connections to the same node are
            // too many for a kind that doesn't branch.
            if (app.connections.size() > 1 && !types_.Traits(app.template_).branches)
                base::ThrowInvalid(Text("notice_not_parallel_app", {app.name, app.instId}));
        }
    }

    // The name is checked for all documents, but only "fast" puts limits on the nodes. An empty
    // engine passes like "standard".
    void Engine() const {
        VerifyEngine(document_.engine);
        if (document_.engine != "fast") return;
        for (const AppData& app : document_.apps)
            if (!SuitsFast(app, types_))
                base::ThrowInvalid(Text("notice_not_allow_use_in_sync_api", {app.name, app.instId}));
    }

    // One start passes, two pass only beside a node that catches errors, and none or more than two
    // are refused. A kind that catches errors counts as a start only if its description says so as
    // well.
    void Starts() const {
        std::size_t starts = 0;
        bool catches_errors = false;
        std::string names;
        for (const AppData& app : document_.apps) {
            const NodeType& type = types_.Traits(app.template_);
            if (type.catchesErrors) catches_errors = true;
            if (!type.starts) continue;
            // The count before the increment tells whether this is the first name, which gets no
            // slash: "Ns", then "Ns/Nc".
            names.append(starts++ == 0 ? "" : "/").append(app.name);
        }
        const base::Reason too_many = base::OnPages("workflows.starts_too_often").With("count", std::to_string(starts));
        if (starts > 2) base::ThrowInvalid(Text("notice_invalid_workflow_with_more_trigger_app", {names}), too_many);
        if (starts == 2 && !catches_errors)
            base::ThrowInvalid(Text("notice_invalid_workflow_with_more_trigger_app_without_error_trigger", {names}),
                               too_many);
        if (starts == 0) base::ThrowInvalid(Text("notice_no_trigger_app"));
    }

    // Checks just that each target exists. A node may connect to itself or back to an earlier one,
    // so loops pass.
    void Connections() const {
        const Graph graph(document_.apps);
        for (const AppData& app : document_.apps)
            for (const std::string& to : app.connections)
                if (graph.Find(to) == Graph::kUnknown)
                    base::ThrowInvalid("App[" + app.name + "] " + to + Text("notice_not_exist"));
    }

private:
    // The catalogue's text with the values where it has "%s". A value may hold "%s", too.
    std::string Text(std::string_view key, std::initializer_list<std::string_view> values = {}) const {
        std::string text(texts_.Text(language_, key));
        std::size_t place = 0;
        for (const std::string_view value : values) {
            // The search goes on behind the value just put in, so a "%s" inside a value stays as
            // it is: a node named "N%s" doesn't swallow the next value. Values without a place are
            // dropped, and places without a value keep their "%s".
            place = text.find("%s", place);
            if (place == std::string::npos) break;
            text.replace(place, 2, value);
            place += value.size();
        }
        return text;
    }

    const WorkflowData& document_;
    const NodeTypes& types_;
    const IsCustomKind& is_custom_;
    const config::Catalogues& texts_;
    const std::string_view language_;
};

}  // namespace

// The words are compared exactly, so "Fast" is refused.
void VerifyEngine(std::string_view engine) {
    if (!engine.empty() && engine != "fast" && engine != "standard")
        base::ThrowInvalid("invalid engine \"" + std::string(engine) + "\": use \"fast\" or \"standard\"");
}

// The kind must be fast, and no setting that is closed to the fast engine may be switched on. On
// means true or the text "true". A setting that is absent or has another value doesn't stand in
// the way.
bool SuitsFast(const AppData& app, const NodeTypes& types) {
    const NodeType& type = types.Traits(app.template_);
    return type.fast && std::ranges::none_of(type.settings, [&](const NodeSetting& setting) {
               const json::Value* const value = app.parameters.if_contains(setting.key);
               return !setting.fast && value && (*value == true || *value == "true");
           });
}

void VerifyWorkflow(const json::Object& body, const WorkflowData& document, const NodeTypes& types,
                    const IsCustomKind& is_custom, const config::Catalogues& texts, std::string_view language) {
    const Check check(document, types, is_custom, texts, language);
    check.Members(body);
    // Runs before the connections are checked, because these look nodes up by id, which is clear
    // only once duplicates have been refused.
    check.Nodes();
    check.Engine();
    check.Starts();
    check.Connections();
}

}  // namespace workflows
