#pragma once

#include <cstdint>
#include <memory>
#include <set>
#include <string>
#include <string_view>
#include <vector>

#include "ai/models/completions.h"
#include "ai/models/providers.h"
#include "http/message.h"

namespace ai {

// What a request may hold and some models refuse.
enum class Option { Temperature, Thinking, Usage };

// A request with all that is settled about it.
struct Call {
    const Request& request;
    const Provider& provider;
    std::string model;
    std::string key;
    std::int64_t maxTokens = 0;     // 0: the model's own limit
    std::set<Option> refused = {};  // what this model doesn't take
};

// A failure that the provider reports within its answer.
struct Refusal {
    std::string body;
    int status = 0;
    std::chrono::seconds retryAfter{};
};

// One request to a model and its answer, in the form of a provider's API.
class Exchange {
public:
    explicit Exchange(const Call& call) : call_(call) {}
    virtual ~Exchange() = default;

    virtual std::string Path() const = 0;
    virtual void Authorize(http::Headers& headers) const;
    virtual json::Object Body() const = 0;

    bool Sends(Option option) const;

    // Takes the next event of the answer. Throws Refusal.
    void Take(const json::Value& event);
    // The model has said why it ended; only figures may follow.
    bool IsComplete() const { return !completion_.stopReason.empty(); }
    // The caller has got pieces of the answer.
    bool HasSpoken() const { return !completion_.text.empty() || !reasoning_text_.empty(); }
    // The model has given its first word, or the beginning of a call.
    virtual bool HasBegun() const { return HasSpoken(); }
    Completion Finish();
    const std::optional<StreamUsage>& UsageSoFar() const { return completion_.usage; }

protected:
    virtual void TakeEvent(const json::Object& event) = 0;
    // Called once when the answer is complete.
    virtual void Complete() {}

    // The messages to send. Some providers refuse a conversation that begins with an answer.
    std::vector<const Message*> Messages(bool beginning_with_user = false) const;
    // Those of the role "system", joined.
    std::string SystemText() const;
    const json::Object& ThinkingSwitch() const;
    // The reasoning that came with a message, if this very model made it; else nullptr.
    const json::Value* ReasoningOf(const Message& message) const;

    void AddText(std::string_view piece);
    void AddReasoning(std::string_view piece);
    // Returns the call. Its id is made up when it has none. Arguments that are no JSON object count as none.
    FunctionCall& AddCall(std::string id, std::string name, std::string_view arguments);
    void Stop() { completion_.stopReason = "stop"; }
    void StopAtLimit() { completion_.stopReason = "length"; }
    StreamUsage& Usage() { return completion_.usage ? *completion_.usage : completion_.usage.emplace(); }

    const Call& call_;
    std::string reasoning_text_;
    json::Value reasoning_;  // what must go back with the message

private:
    Completion completion_;
};

std::unique_ptr<Exchange> NewOpenAiExchange(const Call& call);
std::unique_ptr<Exchange> NewAnthropicExchange(const Call& call);
std::unique_ptr<Exchange> NewGeminiExchange(const Call& call);
std::unique_ptr<Exchange> NewOllamaExchange(const Call& call);

// The text, number or object at a place in an event; nothing when it has another type or is missing.
std::string_view TextAt(const json::Object& object, std::string_view key);
std::int64_t NumberAt(const json::Object& object, std::string_view key);
const json::Object* ObjectAt(const json::Object& object, std::string_view key);
const json::Array* ArrayAt(const json::Object& object, std::string_view key);

// A call's id in the characters that all providers take.
std::string SafeCallId(std::string_view id);
// A function's parameters with what some providers demand.
json::Object CompleteSchema(const json::Object& parameters);

}  // namespace ai
