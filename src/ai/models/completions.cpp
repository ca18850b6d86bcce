/*
 * Carries one turn of a conversation to a provider and brings the streamed answer back whole or as
 * an error. Complete settles the address, the model and the images, then Converse builds an
 * exchange for the provider's protocol and Run sends it, feeding the arriving bytes through an
 * event reader into that exchange. When a provider refuses an option, Converse tries again without
 * it and, after a success, remembers this by address and model for later calls. That memory is
 * shared by all callers and guarded by the mutex, which isn't held while a request runs.
 */
#include "ai/models/completions.h"

#include <fmt/format.h>

#include <algorithm>

#include "ai/models/images.h"
#include "ai/models/llm_settings.h"
#include "ai/models/model_error.h"
#include "ai/models/protocols/event_reader.h"
#include "ai/models/protocols/exchange.h"
#include "ai/models/refused.h"
#include "base/log/log.h"
#include "base/text/values.h"
#include "config/settings.h"
#include "http/client/client.h"

namespace ai {
namespace {

using Clock = std::chrono::steady_clock;
using std::chrono::milliseconds;
using namespace std::chrono_literals;
using Kind = ModelError::Kind;

constexpr auto kIdleLimit = 120s;
// Until the first word of a server of one's own, which may have to read its model from the disk, or a long question
// slowly.
constexpr auto kLoadLimit = 300s;
// Stands in when the request has no deadline. A silent connection is still ended by the two
// shorter limits.
constexpr auto kWithoutLimit = 24h;
// Once this much is kept no more is added, but the last piece is added whole, so the start can be
// longer.
constexpr std::size_t kMaxStart = 8192;

// Any protocol without a branch of its own is spoken to as OpenAI's.
std::unique_ptr<Exchange> NewExchange(const Call& call) {
    const std::string& protocol = call.provider.protocol;
    if (protocol == "anthropic") return NewAnthropicExchange(call);
    if (protocol == "gemini") return NewGeminiExchange(call);
    if (protocol == "ollama") return NewOllamaExchange(call);
    return NewOpenAiExchange(call);
}

bool IsAuto(const std::string& model) { return model.empty() || base::SameIgnoringCase(model, "auto"); }

// A model named in the request wins. Otherwise the project's choice comes before the provider's,
// and the special model before the default: with images the order is the setting's vision model,
// the provider's vision model, the setting's default, the provider's default. Images outweigh
// `fast`. Candidates that are empty or "auto" are passed over.
std::string ModelFor(const Request& request, const Provider& provider, const LLMProvider& setting) {
    if (!IsAuto(request.model)) return request.model;
    std::vector<const std::string*> candidates = {&setting.defaultModel, &provider.defaultModel};
    if (HasImages(request.messages))
        candidates.insert(candidates.begin(), {&setting.visionModel, &provider.visionModel});
    else if (request.fast) candidates.insert(candidates.begin(), {&setting.fastModel, &provider.fastModel});
    for (const std::string* model : candidates)
        if (!IsAuto(*model)) return *model;
    base::ThrowInternal(fmt::format("no model is chosen for {}", provider.name),
                        base::Because("no_model").At("model").With("provider", provider.name));
}

// As in a conversation that was stored in the middle of a task. A provider may refuse to think on from there, which
// says nothing about other conversations.
bool LacksReasoning(const std::vector<Message>& messages) {
    return std::ranges::any_of(messages,
                               [](const Message& message) { return !message.toolCalls.empty() && !message.reasoning; });
}

// What a refusal names of the options that were sent.
std::optional<Option> NamedOption(const Exchange& exchange, const Refusal& refusal) {
    // After the first word a second try would give the caller the same text twice.
    if (refusal.status != 400 || exchange.HasSpoken()) return std::nullopt;
    const std::string text = base::Lower(refusal.body);
    for (const auto& [word, option] :
         {std::pair("temperature", Option::Temperature), std::pair("stream_options", Option::Usage),
          std::pair("think", Option::Thinking), std::pair("reasoning", Option::Thinking)})
        if (text.find(word) != text.npos && exchange.Sends(option)) return option;
    return std::nullopt;
}

// The answer has ended before the model had, or holds an event that is no JSON.
struct BrokenOff {};

void TakeEvent(Exchange& exchange, std::string_view text) {
    if (text == "[DONE]") return;
    json::Value event;
    try {
        event = json::Parse(text);
    } catch (const base::Error&) {
        // Once the answer is complete, a broken event after it takes nothing away.
        if (exchange.IsComplete()) return;
        throw BrokenOff();
    }
    exchange.Take(event);
}

[[noreturn]] void ThrowBroken(const std::string& message) {
    throw ModelError(Kind::Connection, message, base::Because("model_broken"));
}

// Turns a failed connection into a ModelError. The stop and the deadline are asked first, because
// a request that they end also arrives here as an ordinary error.
[[noreturn]] void ThrowFailure(const Request& request, const base::Error& error, const Exchange& exchange,
                               bool has_begun) {
    if (request.stop.stop_requested()) throw ModelError(Kind::Canceled, error.what(), {});
    if (request.deadline && Clock::now() >= *request.deadline)
        throw ModelError(Kind::Canceled, error.what(), base::Because("too_slow"));
    base::Reason reason = base::ReasonOf(error);
    if (reason.code == "pairs") reason = base::Because("model_key").At("cred");  // no other header can hold a line end
    // Silence before the answer began is a timeout; the same silence in the middle of it is a
    // broken answer.
    if (reason.code == "too_slow" && !exchange.HasBegun()) throw ModelError(Kind::TimedOut, error.what(), reason);
    if (has_begun || reason.empty() || reason.code == "too_slow" || reason.code == "no_answer")
        ThrowBroken(error.what());
    throw ModelError(Kind::Connection, error.what(), reason);
}

// Whether this is the beginning of something else than a stream: a proxy's page, or an error in a form of its own.
bool IsForeign(std::string_view start, const Provider& provider) {
    // Ollama streams plain JSON objects, so there a brace is the normal beginning.
    start = base::Trim(start);
    return start.starts_with('<') || (start.starts_with('{') && provider.protocol != "ollama");
}

// Sends the request and reads the answer to its end, which begins with `start`. Throws Refusal when the provider
// refuses, and BrokenOff.
void Run(http::Client& client, Exchange& exchange, const Call& call, const std::string& address, std::string& start) {
    const Request& request = call.request;
    EventReader events([&](std::string_view text) { TakeEvent(exchange, text); });
    bool has_begun = false;
    std::exception_ptr failure;  // of the answer or the caller, not of the connection
    http::Outgoing outgoing{.method = "POST", .url = address, .body = json::Text(exchange.Body()), .redirects = 0};
    outgoing.headers.Add("Content-Type", "application/json");
    outgoing.headers.Add("Accept-Encoding", "identity");  // packing would hold pieces back
    exchange.Authorize(outgoing.headers);
    outgoing.timeLimit = kWithoutLimit;
    // A deadline that has just passed would give zero or less, so at least 1 ms is left. Rounding
    // up turns 0.3 ms into 1 ms as well.
    if (request.deadline)
        outgoing.timeLimit = std::max(1ms, std::chrono::ceil<milliseconds>(*request.deadline - Clock::now()));
    const bool is_own = call.provider.protocol == "ollama" || call.provider.key == "custom";
    outgoing.firstByteLimit = is_own ? kLoadLimit : kIdleLimit;
    outgoing.idleLimit = kIdleLimit;
    outgoing.hasBegun = [&] { return exchange.HasBegun(); };
    outgoing.stop = request.stop;
    // Runs for each piece of the body. The start is kept beside the events, so that Converse can
    // quote an answer that turns out to be no stream.
    outgoing.onBody = [&](std::string_view piece) {
        has_begun = true;
        if (start.size() < kMaxStart) start += piece;
        try {
            events.Add(piece);
        } catch (...) {
            // Remembered here so that the handler below can throw the very same exception again,
            // such as one from the caller's onText, instead of calling it a connection failure.
            failure = std::current_exception();
            throw;
        }
    };
    try {
        const http::Response answer = client.Send(outgoing);
        if (answer.status < 200 || answer.status >= 300)
            throw Refusal{answer.body, answer.status, http::RetryAfter(answer)};
    } catch (const base::Error& error) {
        if (failure) std::rethrow_exception(failure);
        // A connection that fails after the answer was complete does no harm, and the answer
        // stands.
        if (!exchange.IsComplete()) ThrowFailure(request, error, exchange, has_begun);
    }
    events.End();
    if (!exchange.IsComplete()) throw BrokenOff();
}

}  // namespace

Completion Completions::Complete(const Request& request) {
    const Provider* const provider = FindProvider(request.provider);
    if (!provider) base::ThrowInvalid("unknown llm provider: " + request.provider);
    // Without a setting the empty one applies, and ModelFor falls through to the provider's
    // models.
    const LLMProvider setting = settings_.GetLLMSetting(request.project, provider->key).value_or(LLMProvider());
    const std::string url = AddressOf(request, *provider);
    const std::string model = ModelFor(request, *provider, setting);
    // These two take no addresses.
    const bool loads = provider->protocol == "gemini" || provider->protocol == "ollama";
    // The copy with the loaded images stays in this function until Converse has returned.
    const std::optional<Request> loaded = loads ? WithLoadedImages(client_, request) : std::nullopt;
    try {
        return Converse({loaded ? *loaded : request, *provider, model, std::string(base::Trim(request.apiKey)),
                         setting.maxOutputTokens},
                        url);
    } catch (const ModelError& error) {
        // A cancellation is what the caller asked for, so it isn't logged, but it is still thrown
        // on.
        if (error.GetKind() != Kind::Canceled)
            base::log::Error("run llm product:{} model:{}, error: {}", provider->key, model, error.what());
        throw;
    }
}

// Repeats the request until it is answered or fails for a reason other than a refused option. Each
// round starts with a new exchange, since the old one was built with the refused option.
Completion Completions::Converse(Call call, const std::string& url) {
    const std::string key = url + " " + call.model;
    {
        // Only the copying needs the lock; other conversations go on meanwhile.
        const std::lock_guard lock(mutex_);
        if (const auto known = refused_.find(key); known != refused_.end()) call.refused = known->second;
    }
    std::set<Option> learned;
    for (;;) {
        const auto exchange = NewExchange(call);
        const std::string address = url + exchange->Path();
        std::string start;
        try {
            try {
                Run(client_, *exchange, call, address, start);
            } catch (const BrokenOff&) {
                // Only when no word was spoken: a page or a foreign error is then quoted as a
                // refusal, with status 0. After the first word the answer counts as broken off.
                if (!exchange->HasSpoken() && IsForeign(start, call.provider))
                    throw Refused(address, 0, start, call.key, call.model);
                ThrowBroken(fmt::format("POST \"{}\": unexpected EOF", http::WithoutSecrets(address)));
            } catch (const Refusal& refusal) {
                if (const auto option = NamedOption(*exchange, refusal)) {
                    call.refused.insert(*option);
                    // A refused temperature is learned for all later calls. Refused thinking is
                    // learned only if this conversation had its reasoning, as otherwise the fault
                    // may lie in the conversation and not in the model.
                    if (*option != Option::Thinking || !LacksReasoning(call.request.messages)) learned.insert(*option);
                    continue;
                }
                ModelError refused = Refused(address, refusal.status, refusal.body, call.key, call.model);
                refused.retryAfter = refusal.retryAfter;
                throw refused;
            }
        } catch (ModelError& error) {
            // What was used before the failure travels with the error, so that the caller can
            // still count it.
            error.usage = exchange->UsageSoFar();
            throw;
        }
        // Reached only after a whole answer, so an option is not given up for later calls when
        // leaving it out didn't help.
        if (!learned.empty()) {
            const std::lock_guard lock(mutex_);
            // Adds to the set instead of replacing it, since another thread may have learned
            // something else in the meantime.
            refused_[key].merge(learned);
        }
        return exchange->Finish();
    }
}

std::string Completions::AddressOf(const Request& request, const Provider& provider) const {
    std::string url = request.serverUrl;
    if (const auto found = flag_.modelApiUrls.find(provider.key); url.empty() && found != flag_.modelApiUrls.end())
        url = found->second;
    while (url.ends_with('/')) url.pop_back();
    if (url.empty())
        base::ThrowInternal(fmt::format("the server's setting {} names no address", provider.setting),
                            base::Because("no_model_address").With("name", provider.setting));
    return url;
}

}  // namespace ai
