/*
 * Builds the document in which people see a run, and writes single instances to the text of their
 * rows and reads them back. Document asks ShownPasses which instances each node shows;
 * RuntimeOfNode reads those from the newest back until an output no longer fits, while nodes
 * without instances go through Shorten. StoredRuntime replaces large texts by references to the
 * output or the trigger data where it can, and TakeRuntime resolves them, so both need the same
 * keys and the same trigger data.
 */
#include "runs/live/document.h"

#include <algorithm>
#include <iterator>
#include <map>
#include <optional>
#include <utility>
#include <vector>

#include "base/error.h"
#include "runs/records/excerpt.h"

namespace runs {
namespace {

// `place` is where it stands among others.
std::optional<Passes::Failure> FailureOf(const Run& run, const Instance& instance, std::size_t place) {
    if (instance.status == Status::Error) return Passes::Failure{place, ""};
    std::string status = ErrorStatusOf(run, instance);
    return status.empty() ? std::nullopt : std::optional(Passes::Failure{place, std::move(status)});
}

// Without its output.
workflows::AppRuntimeData RuntimeOf(const Run& run, const Instance& instance) {
    const auto& node = run.NodeOf(instance);
    workflows::AppRuntimeData runtime{.parameters = instance.parameters.value_or(node.parameters),
                                      .startAt = base::TimeText(instance.startAt),
                                      .endAt = base::TimeText(instance.endAt),
                                      .error = instance.error,
                                      .status = std::string(Text(instance.status)),
                                      .index = instance.index,
                                      .loopIndex = instance.loopIndex,
                                      .template_ = node.app->template_,
                                      .name = node.app->name,
                                      .cost = instance.Cost()};
    if (instance.reason) runtime.reason = *instance.reason;
    return runtime;
}

// Counts no further than `limit`.
std::size_t Bytes(const json::Value& value, std::size_t limit) {
    // A string costs its own length, every other value 8 bytes plus its contents: ["ab", 1] makes
    // 8 + 2 + 8 = 18.
    if (value.is_string()) return value.get_string().size();
    std::size_t bytes = 8;
    if (const json::Array* list = value.if_array())
        for (const json::Value& element : *list) {
            // Past the limit the exact sum no longer matters, and stopping here keeps limit -
            // bytes from wrapping around below zero.
            if (bytes > limit) break;
            bytes += Bytes(element, limit - bytes);
        }
    if (const json::Object* object = value.if_object())
        for (const auto& [key, member] : *object) {
            if (bytes > limit) break;
            bytes += key.size() + Bytes(member, limit - bytes);
        }
    return bytes;
}

// Takes it from what is left.
bool Fits(const json::Value& output, std::size_t& left) {
    const std::size_t bytes = Bytes(output, left);
    if (bytes > left) return false;
    left -= bytes;
    return true;
}

// Notes a failure for the run's page, which needs only the latest ones. The latest has to come first.
void Note(const Passes::Failure& failure, std::size_t passes, workflows::AppRuntimeData& runtime) {
    constexpr std::size_t kMax = 1000;
    const std::string& status = failure.errorStatus;
    std::vector<std::int64_t>& noted = status.empty() ? runtime.failedPasses : runtime.errorStatuses[status];
    // Places count back from the newest pass, the noted numbers up from 1: of 5 passes, place 0
    // becomes 5 and place 4 becomes 1. Inserting in front leaves the list in ascending order; once
    // it is full, older failures are dropped.
    if (noted.size() < kMax) noted.insert(noted.begin(), static_cast<std::int64_t>(passes - failure.place));
}

// A node shows its latest pass, the outputs of as many as fit, which of all have failed, and when the first one began.
workflows::AppRuntimeData RuntimeOfNode(const Passes& passes, const std::vector<int>& numbers, std::size_t left) {
    workflows::AppRuntimeData runtime;
    const std::vector<int> newest_first(numbers.rbegin(), numbers.rend());
    const auto note_error = [&](const Instance& instance) {
        if (runtime.error.empty() && runtime.earlierError.empty()) runtime.earlierError = instance.error;
        return false;
    };
    passes.Read(newest_first, [&, is_latest = true](const Instance& instance) mutable {
        // The first instance read is the latest and replaces the whole runtime, so this has to
        // come before anything is noted in it.
        if (std::exchange(is_latest, false)) runtime = RuntimeOf(passes.OfRun(), instance);
        else note_error(instance);
        const json::Value& output = OutputOf(instance);
        // Reading ends at the first output that doesn't fit, so those shown are an unbroken series
        // up to the latest pass.
        if (!Fits(output, left)) return false;
        if (const auto failure = FailureOf(passes.OfRun(), instance, runtime.output.size()))
            Note(*failure, numbers.size(), runtime);
        runtime.output.push_back(output);
        return true;
    });
    const std::size_t shown = runtime.output.size();
    const auto others = std::span(newest_first).subspan(shown);
    // The passes that aren't shown are searched for failures, too. Places in `others` start at 0
    // again, so `shown` is added: with 3 outputs shown, place 0 here is place 3 of all.
    for (const auto& [place, status] : passes.FindFailures(others)) {
        // Only the newest failure may supply the error text. Note fills failedPasses right after,
        // so at most one instance is read for this.
        if (status.empty() && runtime.failedPasses.empty()) passes.Read(others.subspan(place, 1), note_error);
        Note({shown + place, status}, numbers.size(), runtime);
    }
    if (numbers.size() == 1) runtime.failedPasses.clear();
    // They were gathered from the newest back, but the document has the oldest first.
    std::ranges::reverse(runtime.output);
    // So far the start is that of the latest pass. Going from the oldest, the first instance with
    // a start time replaces it; those without one are skipped.
    if (numbers.size() > 1)
        passes.Read(numbers, [&](const Instance& instance) {
            if (instance.startAt == base::Time{}) return true;
            runtime.startAt = base::TimeText(instance.startAt);
            return false;
        });
    return runtime;
}

// What a step has added to its settings is shown among the node's own, too.
void Show(workflows::AppRuntimeData runtime, workflows::AppData& app) {
    // A value that the node already has wins; only a missing or empty one is filled in.
    for (const auto& [key, value] : runtime.parameters)
        if (const json::Value* own = app.parameters.if_contains(key); !own || *own == "") app.parameters[key] = value;
    app.runtime = std::move(runtime);
}

// The document of a "fast" run is stored with its results. Returns how many outputs it loses.
std::int64_t Shorten(workflows::AppData& app, const workflows::NodeType& type, std::size_t left) {
    if (!app.runtime) return 0;
    json::Array& outputs = app.runtime->output;
    // Earlier versions didn't note them.
    if (app.runtime->errorStatuses.empty())
        for (std::size_t place = 0; place < outputs.size(); ++place)
            if (std::string status = type.ErrorStatusIn(outputs[outputs.size() - 1 - place]); !status.empty())
                Note({place, std::move(status)}, outputs.size(), *app.runtime);
    // Goes from the newest back and ends at the first that doesn't fit, so smaller ones before it
    // are lost, too. With sizes 50, 30 and 40 and 80 bytes left, 40 and 30 stay and one is lost.
    const auto fits =
        std::find_if_not(outputs.rbegin(), outputs.rend(), [&](const auto& one) { return Fits(one, left); });
    const std::int64_t lost = outputs.rend() - fits;
    outputs.erase(outputs.begin(), outputs.begin() + lost);
    return lost;
}

// What stands in the run's trigger data of an instance's large texts, so that its row needn't hold it.
struct FromTrigger {
    std::optional<Excerpt> output;          // as JSON
    std::map<std::string, Excerpt> texts;   // settings
    std::map<std::string, Excerpt> values;  // settings, as JSON

    bool empty() const { return !output && texts.empty() && values.empty(); }
};
BOOST_DESCRIBE_STRUCT(FromTrigger, (), (output, texts, values))

constexpr std::string_view kFromTrigger = "fromTrigger";
// The settings that equal the output, and those that are its JSON.
constexpr std::string_view kSameAsOutput = "sameAsOutput";
constexpr std::string_view kTextOfOutput = "textOfOutput";
// The setting whose text, read as JSON, is the output.
constexpr std::string_view kOutputFrom = "outputFrom";

// The members of the same name of `Instance`.
constexpr std::string_view kPass = "pass";
constexpr std::string_view kNext = "next";
constexpr std::string_view kIsOnlyPrinted = "isOnlyPrinted";

bool IsLarge(const json::Value& value) { return value.is_string() && value.get_string().size() >= kLargeText; }

// Looks for the text as it is, then as JSON, because quotes or line breaks in it are escaped where
// it stands inside JSON. Either way `found` gets only the excerpt, under the setting's key.
bool Take(std::string_view data, std::string_view key, const json::Value& value, FromTrigger& found) {
    if (const auto text = FindExcerpt(data, value.get_string())) return found.texts.emplace(key, *text).second;
    const auto json = FindExcerpt(data, json::Text(value));
    return json && found.values.emplace(key, *json).second;
}

// True if parsing the text gives the output, whatever its spacing. Text that isn't JSON makes
// Parse throw, which here just means no. The check of the output comes first and spares the
// parsing when that is no object or array.
bool IsReadFrom(const json::Value& text, const json::Value& output) try {
    return output.is_structured() && json::Parse(text.get_string()) == output;
} catch (const base::Error&) {
    return false;
}

}  // namespace

const json::Value& OutputOf(const Instance& instance) {
    // Static, so that the reference stays valid after the call.
    static const json::Value none = json::Array();
    return instance.output ? *instance.output : none;
}

std::string ErrorStatusOf(const Run& run, const Instance& instance) {
    return instance.status == Status::Done ? run.NodeOf(instance).type->ErrorStatusIn(OutputOf(instance)) : "";
}

std::vector<Passes::Failure> Passes::FindFailures(std::span<const int> numbers) const {
    std::vector<Failure> failures;
    // Places are indexes into `numbers` and rise, so a list from the newest back gives the newest
    // failure first, as Note needs it.
    for (std::size_t place = 0; place < numbers.size(); ++place)
        if (auto failure = FailureOf(run_, run_.At(static_cast<std::size_t>(numbers[place])), place))
            failures.push_back(*std::move(failure));
    return failures;
}

std::size_t SizeOf(const Instance& instance) {
    std::size_t bytes = Bytes(OutputOf(instance), kAllOutputs);
    if (instance.parameters)
        for (const auto& parameter : *instance.parameters) bytes += Bytes(parameter.value(), kAllOutputs);
    return bytes;
}

// Written member by member: to gather an object first would copy the results of every step of every run.
std::string StoredRuntime(const Run& run, const Instance& instance, const std::string* data) {
    std::string text = R"({"runtime":{)";
    const auto add = [&](std::string_view key, const std::string& value) {
        // A member needs a comma unless the object has just been opened. Values must come as
        // finished JSON, and keys are written unescaped.
        if (text.back() != '{') text += ',';
        text.append(1, '"').append(key).append("\":").append(value);
    };
    FromTrigger found;
    // Points at a key in the settings of the instance or its node, so it is still valid after the
    // block below.
    std::string_view output_from;
    const std::string output = instance.output ? json::Text(*instance.output) : "";
    // A process of the version before takes missing ones for none, which only matters while the run goes on.
    if (instance.parameters || !IsFinal(instance.status)) {
        const json::Object& parameters = instance.parameters ? *instance.parameters : run.NodeOf(instance).parameters;
        if (std::ranges::none_of(parameters, [](const auto& one) { return IsLarge(one.value()); })) {
            add("parameters", json::Text(parameters));
        } else {
            json::Object others;
            json::Array same, texts;
            // Each setting takes the first form that applies: small ones stay, large ones refer to
            // the output or the trigger data, and the rest stay in full. One that stays in full
            // may still save storing the output, if that can be parsed from it.
            for (const auto& [key, value] : parameters) {
                if (!IsLarge(value)) others.emplace(key, value);
                else if (value == OutputOf(instance)) same.emplace_back(key);
                else if (!data) others.emplace(key, value);
                else if (value.get_string() == output) texts.emplace_back(key);
                else if (!Take(*data, key, value, found)) {
                    if (IsReadFrom(value, OutputOf(instance))) output_from = key;
                    others.emplace(key, value);
                }
            }
            add("parameters", json::Text(others));
            if (!same.empty()) add(kSameAsOutput, json::Text(same));
            if (!texts.empty()) add(kTextOfOutput, json::Text(texts));
        }
    }
    if (!output_from.empty()) {
        add(kOutputFrom, json::Text(json::Value(output_from)));
    } else if (instance.output) {
        // The output is looked for in the trigger data only if no setting yields it. Otherwise it
        // is stored as a list of one, the shape of a node's outputs in the document. A missing
        // output writes nothing, while a JSON null is kept as [null].
        if (data) found.output = FindExcerpt(*data, output);
        if (!found.output) add("output", "[" + output + "]");
    }
    if (!found.empty()) add(kFromTrigger, json::Text(json::ToValue(found)));
    if (instance.startAt != base::Time{}) add("startAt", '"' + base::TimeText(instance.startAt) + '"');
    if (instance.endAt != base::Time{}) add("endAt", '"' + base::TimeText(instance.endAt) + '"');
    if (!instance.error.empty()) add("error", json::Text(json::Value(instance.error)));
    if (instance.reason) add("reason", json::Text(json::ToValue(*instance.reason)));
    // A negative pass isn't written, nor is kAllConnections below; TakeRuntime then leaves the
    // instance's own values alone.
    if (instance.pass >= 0) add(kPass, std::to_string(instance.pass));
    if (instance.next != Instance::kAllConnections) add(kNext, std::to_string(instance.next));
    // TakeRuntime only looks whether this key is there, so it must not be written with false.
    if (instance.isOnlyPrinted) add(kIsOnlyPrinted, "true");
    return text += "}}";
}

void TakeRuntime(const std::string& stored, std::string_view data, Instance& instance) {
    const json::Value app = json::Parse(stored);
    const json::Value* const found = app.is_object() ? json::Find(app.get_object(), "runtime") : nullptr;
    if (!found || !found->is_object()) return;
    auto runtime = json::To<workflows::AppRuntimeData>(*found);
    // The key is looked up because a missing one differs from an empty object: without settings of
    // its own, the instance goes by the node's.
    if (json::Find(found->get_object(), "parameters")) instance.parameters = std::move(runtime.parameters);
    if (!runtime.output.empty()) instance.output = std::move(runtime.output.front());
    if (const json::Value* here = json::Find(found->get_object(), kFromTrigger)) {
        const auto from = json::To<FromTrigger>(*here);
        if (from.output) instance.output = json::Parse(ReadExcerpt(data, *from.output));
        // StoredRuntime writes "parameters" whenever it writes excerpts for settings, so the
        // optional is filled by now.
        for (const auto& [key, text] : from.texts) (*instance.parameters)[key] = ReadExcerpt(data, text);
        for (const auto& [key, json] : from.values) (*instance.parameters)[key] = json::Parse(ReadExcerpt(data, json));
    }
    if (const json::Value* same = json::Find(found->get_object(), kSameAsOutput))
        for (const json::Value& name : same->as_array()) (*instance.parameters)[name.as_string()] = *instance.output;
    if (const json::Value* texts = json::Find(found->get_object(), kTextOfOutput))
        for (const json::Value& name : texts->as_array())
            (*instance.parameters)[name.as_string()] = json::Text(*instance.output);
    if (const json::Value* from = json::Find(found->get_object(), kOutputFrom))
        instance.output = json::Parse(instance.parameters->at(from->as_string()).as_string());
    instance.error = std::move(runtime.error);
    if (!runtime.reason.empty()) instance.reason = std::make_shared<const base::Reason>(std::move(runtime.reason));
    instance.startAt = base::TimeFromText(runtime.startAt);
    instance.endAt = base::TimeFromText(runtime.endAt);
    if (const json::Value* pass = json::Find(found->get_object(), kPass)) instance.pass = pass->to_number<int>();
    if (const json::Value* next = json::Find(found->get_object(), kNext)) instance.next = next->to_number<int>();
    instance.isOnlyPrinted = json::Find(found->get_object(), kIsOnlyPrinted) != nullptr;
}

std::vector<std::vector<int>> ShownPasses(const Run& run) {
    const auto& nodes = run.Definition().Nodes();
    const auto repeats = [&](std::size_t node) { return nodes[node].app->loopHandler.loopType == "for"; };
    std::vector<std::vector<int>> shown(nodes.size());
    for (std::size_t node = 0; node < nodes.size(); ++node)
        if (!repeats(node))
            std::ranges::copy_if(run.Passes(static_cast<int>(node)), std::back_inserter(shown[node]),
                                 [](int number) { return number >= 0; });
    // Numbers are positions in Instances(), so they count on for skipped nodes, too. If instances
    // 0, 1 and 2 belong to nodes 0, 1 and 1, and node 1 repeats, it gets 1 and 2.
    for (int number = 0; const Instance& instance : run.Instances()) {
        const auto node = static_cast<std::size_t>(instance.node);
        if (repeats(node)) shown[node].push_back(number);
        ++number;
    }
    return shown;
}

ShownRun Document(const Passes& passes, std::size_t output_bytes) {
    const Run& run = passes.OfRun();
    const Execution& record = run.Record();
    ShownRun shown{.document = run.Definition().Document()};
    workflows::WorkflowData& document = shown.document;
    document.uid = record.uid;
    document.workflowId = record.workflowId;
    document.status = Text(run.status);
    document.mode = record.mode;
    document.executor = record.executor;
    document.startAppInstId = record.startAppInstId;
    document.endAppInstId = record.endAppInstId;
    document.triggerData = record.triggerData;

    const std::vector<std::vector<int>> numbers = ShownPasses(run);
    for (std::size_t node = 0; node < document.apps.size(); ++node) {
        const std::vector<int>& own = numbers[node];
        if (!own.empty()) {
            // The byte budget is passed by value, so each node has all of it.
            Show(RuntimeOfNode(passes, own, output_bytes), document.apps[node]);
            // With 12 passes of which 5 outputs fit, 7 are left out.
            shown.earlier.push_back(std::ssize(own) - std::ssize(document.apps[node].runtime->output));
        } else {
            // A node without instances can still carry results in the document itself; Shorten
            // trims those and gives 0 if there are none. Each node adds one entry, so `earlier`
            // matches the apps by index.
            shown.earlier.push_back(Shorten(document.apps[node], *run.Definition().Nodes()[node].type, output_bytes));
        }
    }
    return shown;
}

}  // namespace runs
