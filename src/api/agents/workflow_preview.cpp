/*
 * Builds the JSON from which a page draws a workflow, out of the text of a tool call.
 * PreviewWorkflow takes the workflow from the arguments and lets OutcomeOf read the id, the state,
 * the trigger's URL and the error from the result. Text that can't be parsed becomes an empty
 * optional in Decode, so it costs the preview or a part of it but doesn't raise an error. Names,
 * texts and lists are cut to fixed lengths, to keep the preview small however large the workflow
 * is.
 */
#include "api/agents/workflow_preview.h"

#include <algorithm>
#include <vector>

#include "base/json/json.h"
#include "base/text/utf8.h"
#include "base/text/values.h"

namespace api {
namespace {

constexpr std::size_t kMaxNodes = 40;
constexpr std::size_t kMaxConnections = 12;

struct AppSummary {
    std::string instId;
    std::string name;
    std::string template_;
    std::vector<std::string> connections;
    std::vector<double> positions;
};
BOOST_DESCRIBE_STRUCT(AppSummary, (), (instId, name, template_, connections, positions))

struct WorkflowSummary {
    std::int64_t workflowId = 0;
    std::string name;
    std::string desc;
    std::optional<bool> enabled;
    std::string engine;
    std::vector<AppSummary> apps;
};
BOOST_DESCRIBE_STRUCT(WorkflowSummary, (), (workflowId, name, desc, enabled, engine, apps))

struct ResponseError {
    std::string message;
    std::string code;
};
BOOST_DESCRIBE_STRUCT(ResponseError, (), (message, code))

struct ToolResponse {
    std::int64_t id = 0;
    std::optional<bool> enabled;
    std::string triggerUrl;
    std::optional<ResponseError> error;
};
BOOST_DESCRIBE_STRUCT(ToolResponse, (), (id, enabled, triggerUrl, error))

template <class T>
std::optional<T> Decode(std::string_view text) {
    try {
        return json::To<T>(json::Parse(text));
    } catch (const base::Error&) {
        // Only base::Error counts as unreadable text; other exceptions go on to the caller.
        return std::nullopt;
    }
}

// Trims before it cuts, and adds the ellipsis on top of max: "  abcdef " with a max of 4 gives
// "abcd…". Text that fits stays without one.
std::string Clip(std::string_view text, std::size_t max) {
    text = base::Trim(text);
    const std::string_view first = base::FirstCharacters(text, max);
    return std::string(first) + (first.size() < text.size() ? "…" : "");
}

// Models put words around the document.
std::string_view ObjectIn(std::string_view text) {
    // From the first opening to the last closing brace: 'Here: {"a":1} done' gives '{"a":1}'.
    // Without such a pair the text is returned whole, and it's left to Decode to reject it. The
    // result points into the given text, which must outlive it.
    const std::size_t begin = text.find('{');
    const std::size_t end = text.rfind('}');
    return begin != text.npos && end != text.npos && begin < end ? text.substr(begin, end - begin + 1) : text;
}

// Accepts an error as plain text or as an object, whose code stands in for an empty message. Other
// kinds, such as null, give "", which means no error.
std::string ErrorIn(const json::Value& error) {
    if (error.is_string()) return std::string(base::Trim(error.get_string()));
    if (!error.is_object()) return {};
    const auto named = Decode<ResponseError>(json::Text(error));
    return !named ? "" : named->message.empty() ? named->code : named->message;
}

// An empty error stands for success.
struct Outcome {
    ToolResponse response;
    std::string error;
};

Outcome OutcomeOf(std::string_view result) {
    Outcome outcome;
    const auto envelope = Decode<json::Object>(result);
    // A result that can't be read counts as a success without an id, so the caller falls back on
    // the workflow's own data.
    if (!envelope) return outcome;
    if (const json::Value* const error = envelope->if_contains("error")) outcome.error = ErrorIn(*error);
    if (const json::Value* const response = envelope->if_contains("response"))
        if (auto read = Decode<ToolResponse>(json::Text(*response))) {
            // An error object within the response takes the place of the envelope's error. If the
            // response can't be decoded, or has no error, the envelope's stays.
            outcome.response = *std::move(read);
            if (const auto& error = outcome.response.error)
                outcome.error = error->message.empty() ? error->code : error->message;
        }
    return outcome;
}

// Keeps the first kMaxConnections different targets in their order; blanks and repeats don't
// count: "a", " a ", "", "b" gives "a", "b".
json::Array Connections(const std::vector<std::string>& all) {
    json::Array kept;
    for (const std::string& one : all) {
        const std::string_view target = base::Trim(one);
        if (!target.empty() && std::ranges::find(kept, json::Value(target)) == kept.end()) kept.emplace_back(target);
        if (kept.size() == kMaxConnections) break;
    }
    return kept;
}

json::Array NodesOf(const std::vector<AppSummary>& apps) {
    json::Array nodes;
    // The bound is on the apps looked at, not on the nodes drawn: an app without an id is skipped
    // but still uses up one of the 40.
    for (std::size_t at = 0; at < std::min(apps.size(), kMaxNodes); ++at) {
        const AppSummary& app = apps[at];
        if (base::Trim(app.instId).empty()) continue;
        const bool is_named = !base::Trim(app.name).empty();
        json::Object node{{"id", base::Trim(app.instId)},
                          {"name", Clip(is_named ? app.name : app.template_, 40)},
                          {"template", app.template_}};
        if (json::Array to = Connections(app.connections); !to.empty()) node.emplace("to", std::move(to));
        // A missing coordinate becomes 0: positions of just [120] give x 120 and y 0.
        node.emplace("x", app.positions.empty() ? 0 : app.positions[0]);
        node.emplace("y", app.positions.size() < 2 ? 0 : app.positions[1]);
        nodes.push_back(std::move(node));
    }
    return nodes;
}

}  // namespace

std::optional<std::string> PreviewWorkflow(std::string_view tool, std::string_view arguments, std::string_view result) {
    // Arguments that are a preview already come back unchanged, so a second call does no harm to
    // the first one's result.
    if (arguments.find("\"workflowPreview\"") != arguments.npos) return std::string(arguments);
    const auto given = Decode<json::Object>(arguments);
    const json::Value* const document = given ? given->if_contains("workflow_json") : nullptr;
    if (!document || !document->is_string()) return std::nullopt;
    // ObjectIn returns a view into the string that given owns, so given has to stay alive until
    // this is decoded.
    const auto workflow = Decode<WorkflowSummary>(ObjectIn(document->get_string()));
    if (!workflow) return std::nullopt;

    const bool is_new = tool == "create_workflow";
    Outcome outcome = OutcomeOf(result);
    const bool has_failed = !outcome.error.empty();
    // A failed creation has no workflow to point to, so its id is 0 whatever the texts say.
    // Otherwise the response's id comes first, then the document's: a failed change with no id in
    // the response and workflowId 57 gives 57. Negative ids become 0.
    std::int64_t id = has_failed && is_new ? 0 : outcome.response.id;
    if (id <= 0 && !(has_failed && is_new)) id = std::max<std::int64_t>(workflow->workflowId, 0);

    json::Object preview{{"action", is_new ? "create" : "modify"}};
    const auto add = [&](std::string_view key, const auto& value) {
        if (!json::IsEmpty(value)) preview.emplace(key, json::ToValue(value));
    };
    add("id", id);
    add("name", Clip(workflow->name, 80));
    add("desc", Clip(workflow->desc, 160));
    // The tool's answer goes before the document. This doesn't go through add, so that false is
    // written out and only an unknown state is left out.
    if (const auto enabled = outcome.response.enabled ? outcome.response.enabled : workflow->enabled)
        preview.emplace("enabled", *enabled);
    add("engine", workflow->engine);
    add("triggerUrl", has_failed ? "" : outcome.response.triggerUrl);
    add("error", Clip(outcome.error, 240));
    // Counts all apps of the document: with 55 of them this says 55, while at most 40 are in
    // nodes.
    add("nodeCount", workflow->apps.size());
    const json::Array nodes = NodesOf(workflow->apps);
    add("nodes", nodes);
    // Nothing worth drawing. A failed call still gets its preview, so that the error is shown.
    if (!preview.contains("name") && id == 0 && nodes.empty() && !has_failed) return std::nullopt;
    return json::Text(json::Object{{"workflowPreview", std::move(preview)}}, json::Escape::Html);
}

}  // namespace api
