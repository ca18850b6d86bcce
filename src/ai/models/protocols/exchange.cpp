/*
 * Holds what the exchanges with all providers share. Take() sifts out errors and gives each event
 * to the provider's TakeEvent(), which reports back through AddText(), AddReasoning(), AddCall(),
 * Usage() and the stop methods. Finish() comes last and only once, since it moves the completion
 * out. The free functions read JSON fields that may be missing, and adapt ids and schemas to
 * strict providers.
 */
#include "ai/models/protocols/exchange.h"

#include <algorithm>

#include "base/crypto/crypto.h"
#include "base/text/values.h"

namespace ai {
namespace {

constexpr std::size_t kMaxName = 64;

// Providers write the status of such an error as a number, a text or not at all.
int StatusOf(const json::Value& error) {
    const json::Value* const code = error.is_object() ? error.get_object().if_contains("code") : nullptr;
    // The number 429 gives 429, while the text "rate_limit" or the number 7 gives 0, which stands
    // for no status.
    const std::int64_t status = code && code->is_int64() ? code->get_int64() : 0;
    return status >= 400 && status < 600 ? static_cast<int>(status) : 0;
}

// Gives each array type at any depth an "items" if it has none: {"type": "array"} becomes {"type":
// "array", "items": {}}. The new member is added after the loop, since adding to an object while
// walking through it could break the walk.
void CompleteArrays(json::Value& schema) {
    if (schema.is_array())
        for (json::Value& each : schema.get_array()) CompleteArrays(each);
    if (!schema.is_object()) return;
    json::Object& object = schema.get_object();
    for (auto& [key, value] : object) CompleteArrays(value);
    if (TextAt(object, "type") == "array" && !object.contains("items")) object["items"] = json::Object();
}

}  // namespace

void Exchange::Authorize(http::Headers& headers) const {
    // A server that needs no key gets no header.
    if (!call_.key.empty()) headers.Add("Authorization", "Bearer " + call_.key);
}

void Exchange::Take(const json::Value& event) {
    if (!event.is_object()) return;
    // Some answers carry "error": null in good events, so null counts as no error.
    if (const json::Value* error = event.get_object().if_contains("error"); error && !error->is_null())
        throw Refusal{json::Text(event), StatusOf(*error)};
    TakeEvent(event.get_object());
}

Completion Exchange::Finish() {
    // Goes first because it may add calls and reasoning, which the steps below look at.
    Complete();
    // A reply that was cut may hold half a call, so callers must see that it was.
    if (!completion_.toolCalls.empty() && completion_.stopReason == "stop") completion_.stopReason = "tool_calls";
    if (completion_.usage) {
        StreamUsage& usage = *completion_.usage;
        // Only for a provider that gave no total: 115 and 40 tokens make 155.
        if (usage.totalTokens == 0) usage.totalTokens = usage.promptTokens + usage.completionTokens;
        usage.finishReason = completion_.stopReason;
    }
    if (!reasoning_.is_null())
        completion_.reasoning =
            std::make_shared<const Reasoning>(call_.provider.key, call_.model, std::move(reasoning_));
    return std::move(completion_);
}

// The pointers lead into the request's own messages and hold only as long as those stay in place.
std::vector<const Message*> Exchange::Messages(bool beginning_with_user) const {
    std::vector<const Message*> messages;
    for (const Message& message : call_.request.messages) {
        // An empty "tool" message is kept, because its call would otherwise have no answer.
        const bool is_empty = message.content.empty() && message.images.empty() && message.toolCalls.empty();
        if (is_empty && (message.role == "system" || message.role == "assistant")) continue;
        // Everything before the first "user" message is skipped: system, assistant, tool, user,
        // assistant leaves user, assistant.
        if (beginning_with_user && (message.role == "system" || (messages.empty() && message.role != "user"))) continue;
        messages.push_back(&message);
    }
    return messages;
}

std::string Exchange::SystemText() const {
    std::string text;
    for (const Message& message : call_.request.messages) {
        if (message.role != "system" || message.content.empty()) continue;
        if (!text.empty()) text += "\n\n";
        text += message.content;
    }
    return text;
}

bool Exchange::Sends(Option option) const {
    // What the model has refused stays out, whatever the request asks for.
    if (call_.refused.contains(option)) return false;
    if (option == Option::Thinking) return !ThinkingSwitch().empty();
    // A temperature of 0 counts as not set and isn't sent.
    return option != Option::Temperature || (call_.request.temperature > 0 && call_.provider.takesTemperature);
}

const json::Object& Exchange::ThinkingSwitch() const {
    // Static because a reference to it is returned.
    static const json::Object kNone;
    const Provider& provider = call_.provider;
    const bool is_on = call_.request.thinking && (call_.request.tools.empty() || provider.thinksWithTools);
    // A model that always thinks gets no switch at all instead of one for "off". If thinking is
    // wanted but there are tools and the provider can't combine them, other models get
    // thinkingOff.
    const bool is_fixed =
        !is_on && std::ranges::find(provider.alwaysThinking, call_.model) != provider.alwaysThinking.end();
    if (is_fixed || call_.refused.contains(Option::Thinking)) return kNone;
    return is_on ? provider.thinkingOn : provider.thinkingOff;
}

const json::Value* Exchange::ReasoningOf(const Message& message) const {
    const Reasoning* const reasoning = message.reasoning.get();
    return reasoning && reasoning->provider == call_.provider.key && reasoning->model == call_.model ? &reasoning->parts
                                                                                                     : nullptr;
}

void Exchange::AddText(std::string_view piece) {
    if (piece.empty()) return;
    // Stored before the callback runs, so HasSpoken() is already true if that throws.
    completion_.text += piece;
    if (call_.request.onText) call_.request.onText(piece);
}

void Exchange::AddReasoning(std::string_view piece) {
    if (piece.empty()) return;
    reasoning_text_ += piece;
    if (call_.request.onReasoning) call_.request.onReasoning(piece);
}

FunctionCall& Exchange::AddCall(std::string id, std::string name, std::string_view arguments) {
    // The answer to a call can only name it by an id.
    if (id.empty()) id = "call_" + base::RandomHex(12);
    // A model may make names up. Providers refuse a conversation with any that no function can have.
    name = SafeCallId(name).substr(0, kMaxName);
    // SafeCallId() replaces characters and drops none, so "get weather!" becomes "get_weather_",
    // and only a name that came empty is still empty here.
    if (name.empty()) name = "unnamed";
    // The reference is good until the next call is added, which may move the list.
    FunctionCall& call = completion_.toolCalls.emplace_back(std::move(id), std::move(name));
    if (base::Trim(arguments).empty()) return call;
    try {
        // Null counts as no arguments, while a list such as [1] makes the call unreadable. Either
        // way the call stays in the completion, and text that can't be parsed leaves the parser's
        // message in `unreadable`.
        json::Value value = json::Parse(arguments);
        if (value.is_object()) call.args = std::move(value.get_object());
        else if (!value.is_null()) call.unreadable = "they are no JSON object";
    } catch (const base::Error& error) {
        call.unreadable = error.what();
    }
    return call;
}

// The result points into the object, so it must not outlive or be used after a change of that
// field.
std::string_view TextAt(const json::Object& object, std::string_view key) {
    const json::Value* const value = object.if_contains(key);
    return value && value->is_string() ? std::string_view(value->get_string()) : std::string_view();
}

std::int64_t NumberAt(const json::Object& object, std::string_view key) {
    const json::Value* const value = object.if_contains(key);
    // A fraction or a number written as text gives 0, too.
    return value && value->is_int64() ? value->get_int64() : 0;
}

const json::Object* ObjectAt(const json::Object& object, std::string_view key) {
    const json::Value* const value = object.if_contains(key);
    return value ? value->if_object() : nullptr;
}

const json::Array* ArrayAt(const json::Object& object, std::string_view key) {
    const json::Value* const value = object.if_contains(key);
    return value ? value->if_array() : nullptr;
}

std::string SafeCallId(std::string_view id) {
    std::string safe(id);
    for (char& c : safe)
        if (!std::isalnum(static_cast<unsigned char>(c)) && c != '_' && c != '-') c = '_';
    return safe;
}

json::Object CompleteSchema(const json::Object& parameters) {
    // Works on a copy, so the tool's own schema stays as it is. An empty one becomes {"type":
    // "object", "properties": {}}.
    json::Value schema = parameters;
    CompleteArrays(schema);
    json::Object& object = schema.get_object();
    if (!object.contains("type")) object["type"] = "object";
    if (!object.contains("properties")) object["properties"] = json::Object();
    return std::move(object);
}

}  // namespace ai
