/*
 * Makes the JSON of workflows and of their runs shorter for a reader. Changed unpacks an answer,
 * hands its document to a shortening function and wraps it again; an answer without "apps" passes
 * unchanged. For a workflow, empty members and what a run left behind are dropped. For a run, each
 * step is first compared with the settings of its node, and only then are the settings cut, since
 * the comparison needs them whole.
 */
#include "agents/tools/platform/short_documents.h"

#include <fmt/format.h>

#include <algorithm>
#include <functional>
#include <span>

#include "agents/tools/platform/platform_call.h"
#include "base/text/fair_share.h"
#include "engine/parameters/parameters.h"

namespace agents {
namespace {

// Null, false, 0 and empty texts, lists and objects count alike, so a reader has to take a missing
// member for one of these. It doesn't look inside: {"a":0} is not empty.
bool IsEmpty(const json::Value& value) {
    switch (value.kind()) {
        case boost::json::kind::null: return true;
        case boost::json::kind::bool_: return !value.get_bool();
        case boost::json::kind::string: return value.get_string().empty();
        case boost::json::kind::array: return value.get_array().empty();
        case boost::json::kind::object: return value.get_object().empty();
        default: return value.to_number<double>() == 0;
    }
}

void DropEmpty(json::Object& members, std::span<const std::string_view> kept = {}) {
    for (auto member = members.begin(); member != members.end();) {
        const bool stays =
            !IsEmpty(member->value()) || std::ranges::find(kept, std::string_view(member->key())) != kept.end();
        // stable_erase keeps the order of the rest, so an id that stands first and a
        // currentVersion that stands last keep their places, as SeenVersions needs them. It
        // returns the place of the next member, so there is no step forward after it.
        member = stays ? member + 1 : members.stable_erase(member);
    }
}

json::Object* ObjectIn(json::Object& members, std::string_view key) {
    json::Value* const value = members.if_contains(key);
    return value ? value->if_object() : nullptr;
}

void Drop(json::Object& members, std::initializer_list<std::string_view> keys) {
    for (const std::string_view key : keys)
        if (const auto found = members.find(key); found != members.end()) members.stable_erase(found);
}

// A missing member and one that isn't text both give the empty text, so callers need a single
// check.
std::string TextIn(const json::Object& members, std::string_view key) {
    const json::Value* const value = members.if_contains(key);
    return value && value->is_string() ? std::string(value->get_string()) : std::string();
}

// A failure's message alone. The record around it names the run and the node, which stand beside it.
std::string MessageOf(const std::string& error) {
    // {"Error":"timeout"} gives "timeout". Plain text fails to parse and is returned whole, and so
    // is text like 404, which parses but is no object.
    try {
        const json::Value record = json::Parse(error);
        if (const json::Object* members = record.if_object())
            if (std::string message = TextIn(*members, "Error"); !message.empty()) return message;
    } catch (const base::Error&) {
        // It is the message.
    }
    return error;
}

void ForEachNode(json::Object& document, const std::function<void(json::Object&)>& work) {
    json::Value* const nodes = document.if_contains("apps");
    if (nodes && nodes->is_array())
        for (json::Value& node : nodes->get_array())
            if (node.is_object()) work(node.get_object());
}

void ShortenNode(json::Object& node) {
    // Works from the inside out, as DropEmpty looks at one level only: {"stopCond":{"x":""}}
    // becomes {"stopCond":{}}, then {}, and the last call drops loopHandler itself.
    if (json::Object* loop = ObjectIn(node, "loopHandler")) {
        if (json::Object* condition = ObjectIn(*loop, "stopCond")) DropEmpty(*condition);
        DropEmpty(*loop);
    }
    if (json::Object* handler = ObjectIn(node, "errorHandler")) DropEmpty(*handler);
    Drop(node, {"exprNodeList", "isInLoop"});  // follow from the rest
    DropEmpty(node);
}

bool ReadsEnvironment(const json::Value& setting) {
    return engine::HasText(setting, [](const auto& text) { return engine::ReadsEnvironment(text); });
}

// In bytes: of what a node was told to do, and of the data that it got and made.
constexpr std::size_t kMaxSettings = 4000;
// Holds for each of a step's parameters, output, error and earlierError separately, and for a
// run's triggerData, which is dropped whole above it.
constexpr std::size_t kMaxData = 2000;
// For a single parameter with its values filled in.
constexpr std::size_t kMaxUsed = 1000;
// Keeps parts readable however small their share gets, at the price that a result may be longer
// than the limit asked for.
constexpr std::size_t kMinPart = 100;

// As much of a value as fits: the first elements of a list, and of each member or text as much as there is room for.
json::Value Excerpt(const json::Value& value, std::size_t max) {
    max = std::max(max, kMinPart);
    if (value.is_string()) return json::Value(base::BothEnds(std::string(value.get_string()), max));
    // Numbers, booleans and null stay whole, and so does a list or object that fits.
    if (!value.is_structured() || json::Text(value).size() <= max) return value;
    const auto note_rest = [](std::size_t count) { return fmt::format("[... {} more left out ...]", count); };
    std::size_t used = 0;
    if (const json::Array* const list = value.if_array()) {
        json::Array shown;
        for (const json::Value& element : *list) {
            json::Value part = Excerpt(element, max);
            used += json::Text(part).size();
            // The first element is shown even if it is too long by itself. With max 2000 and three
            // elements of 900 bytes each, two come to 1800, the third would make 2700, and the
            // note says that 1 is left out.
            if (!shown.empty() && used > max) break;
            shown.push_back(std::move(part));
        }
        if (shown.size() < list->size()) shown.emplace_back(note_rest(list->size() - shown.size()));
        return shown;
    }
    const json::Object& members = value.get_object();
    std::vector<std::size_t> sizes;
    for (const auto& member : members) sizes.push_back(json::Text(member.value()).size());
    const std::size_t share = base::FairShare(std::move(sizes), max);
    json::Object shown;
    for (const auto& [key, each] : members) {
        json::Value part = Excerpt(each, share);
        used += key.size() + json::Text(part).size();
        // Keys and the minimum for each part come on top of the shares, hence twice the limit.
        // With max 2000 and members of 110 bytes including the key, 36 take 3960 and the 37th
        // would pass 4000.
        if (used > 2 * max) break;
        shown.emplace(key, std::move(part));
    }
    if (shown.size() < members.size()) shown.emplace("...", note_rest(members.size() - shown.size()));
    return shown;
}

void Cut(json::Object& members, std::string_view key, std::size_t max) {
    if (json::Value* const value = members.if_contains(key)) *value = Excerpt(*value, max);
}

// What the node did, without what it was told to do. Of a setting that reads an environment variable only what its
// author wrote is shown: the value may be a secret.
void ShortenStep(json::Object& node) {
    json::Object* const step = ObjectIn(node, "runtime");
    if (!step) return;
    Drop(*step, {"name", "template"});
    // Looked up after the Drop, which moves the members behind an erased one and would leave an
    // earlier pointer at the wrong place.
    json::Object* const used = ObjectIn(*step, "parameters");
    if (const json::Object* given = ObjectIn(node, "parameters"); used && given)
        for (const auto& [key, value] : *given) {
            json::Value* const same = used->if_contains(key);
            if (!same) continue;
            const std::size_t size = json::Text(*same).size();
            // What is equal can be read in the node's own parameters, and null against "" is no
            // difference worth showing. Dropping from used is fine within the loop, which walks
            // over given.
            if (*same == value || (IsEmpty(*same) && IsEmpty(value)) || ReadsEnvironment(value)) Drop(*used, {key});
            // What its expressions stand for is in the outputs of other nodes.
            else if (size > kMaxUsed) *same = fmt::format("[as written, with its values: {} bytes]", size);
        }
    if (std::string error = TextIn(*step, "error"); !error.empty()) {
        const json::Object* const reason = ObjectIn(*step, "reason");
        // The detail is copied, because the reason it comes from is dropped below. Where there is
        // one, it is preferred to the message in the error.
        const std::string detail = reason ? TextIn(*reason, "detail") : "";
        (*step)["error"] = detail.empty() ? MessageOf(error) : detail;
        Drop(*step, {"reason"});
    }
    if (const std::string error = TextIn(*step, "earlierError"); !error.empty())
        (*step)["earlierError"] = MessageOf(error);
    // A list with a single null holds no data, but DropEmpty would keep it, as the list has an
    // element.
    if (const json::Value* output = step->if_contains("output"); output && *output == json::Array{nullptr})
        Drop(*step, {"output"});
    // Also takes away parameters if the comparison above has left nothing in them.
    DropEmpty(*step);
    for (const std::string_view key : {"parameters", "output", "error", "earlierError"}) Cut(*step, key, kMaxData);
}

std::string Changed(const std::string& answer, const std::function<void(json::Object&)>& shorten) {
    json::Value result = ResultIn(answer);
    if (!result.is_object() || !result.get_object().contains("apps")) return answer;
    shorten(result.get_object());
    return json::Text({{"response", std::move(result)}});
}

}  // namespace

void ShortenWorkflow(json::Object& workflow) {
    ForEachNode(workflow, [](json::Object& node) {
        Drop(node, {"runtime"});
        ShortenNode(node);
    });
    // It can't be stored without these, but for the switch, which a reader wants to know.
    static constexpr std::string_view kKept[] = {"name", "desc", "engine", "apps", "enabled"};
    // Thus an empty desc and "enabled": false stay at the top level, while other empty members go.
    DropEmpty(workflow, kKept);
}

std::string WithShortWorkflow(const std::string& answer) { return Changed(answer, ShortenWorkflow); }

std::string WithShortRun(const std::string& answer) {
    return Changed(answer, [](json::Object& run) {
        bool has_failed_node = false;
        ForEachNode(run, [&](json::Object& node) {
            // Has to come before the settings are cut below, or a long parameter would no longer
            // equal the one that the step used.
            ShortenStep(node);
            // ShortenStep has dropped empty errors by now, so a member that is still there means
            // that the node failed.
            if (const json::Object* step = ObjectIn(node, "runtime")) has_failed_node |= step->contains("error");
            Drop(node, {"positions"});
            Cut(node, "parameters", kMaxSettings);
            ShortenNode(node);
        });
        // A failed node shows its own error, so the run's failure is kept only when no node has
        // one, and then as its message alone.
        if (const std::string failure = TextIn(run, "failure"); has_failed_node) Drop(run, {"failure"});
        else if (!failure.empty()) run["failure"] = MessageOf(failure);
        // The start node's output has the same.
        const json::Value* const data = run.if_contains("triggerData");
        if (data && json::Text(*data).size() > kMaxData) Drop(run, {"triggerData"});
        Drop(run, {"enabled", "agentEnabled", "storeInDb"});  // of the workflow when the run began
        DropEmpty(run);
    });
}

}  // namespace agents
