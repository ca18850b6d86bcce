/*
 * Writes requests in the form of chat completions and puts the streamed answer together, with
 * allowance for the many ways in which servers depart from that form. Text goes through text_,
 * which splits off a leading <think> block, while pieces of tool calls gather in calls_ and pieces
 * of reasoning in details_. Complete() has to run after the last event: it flushes text_, hands
 * over the finished calls and stores the reasoning in the shape that MessageList() later copies
 * back into a request.
 */
#include <map>

#include "ai/models/protocols/exchange.h"
#include "ai/models/protocols/think_block.h"

// The form of OpenAI's chat completions, which most providers have taken over.
namespace ai {
namespace {

// Without pictures the content is a plain string, which MessageList() relies on when it joins
// messages. With pictures it is a list of parts, the text first.
json::Value ContentOf(const Message& message) {
    if (message.images.empty()) {
        // Beside calls, some providers refuse an empty text.
        if (message.content.empty() && !message.toolCalls.empty()) return nullptr;
        return json::ToValue(message.content);
    }
    json::Array parts;
    if (!message.content.empty()) parts.push_back(json::Object{{"type", "text"}, {"text", message.content}});
    for (const std::string& image : message.images)
        parts.push_back(json::Object{{"type", "image_url"}, {"image_url", json::Object{{"url", image}}}});
    return parts;
}

// Tells which messages MessageList() may join: those whose content is a string and that have no
// calls, pictures or reasoning that would get lost.
bool IsText(const Message& message) {
    return (message.role == "user" || message.role == "assistant") && message.images.empty() &&
           message.toolCalls.empty() && !message.reasoning;
}

json::Array ToolsOf(const std::vector<ToolSchema>& tools) {
    json::Array list;
    for (const ToolSchema& tool : tools)
        list.push_back(json::Object{{"type", "function"},
                                    {"function", json::Object{{"name", tool.name},
                                                              {"description", tool.description},
                                                              {"parameters", CompleteSchema(tool.parameters)}}}});
    return list;
}

class OpenAiExchange final : public Exchange {
public:
    using Exchange::Exchange;

    std::string Path() const override { return "/chat/completions"; }

    json::Object Body() const override {
        json::Object body{{"model", call_.model}, {"messages", MessageList()}, {"stream", true}};
        if (Sends(Option::Usage)) body["stream_options"] = json::Object{{"include_usage", true}};
        if (!call_.request.tools.empty()) body["tools"] = ToolsOf(call_.request.tools);
        if (Sends(Option::Temperature)) body["temperature"] = call_.request.temperature;
        if (call_.maxTokens > 0) body[call_.provider.maxTokensKey] = call_.maxTokens;
        // These come last, so that a provider's own members replace those above, and the thinking
        // switch replaces what `always` sets.
        for (const json::Object* more : {&call_.provider.always, &ThinkingSwitch()})
            for (const auto& [key, value] : *more) body[key] = value;
        return body;
    }

    // Calls reach the base class only in Complete(), so one that is still streaming has to be
    // counted here.
    bool HasBegun() const override { return HasSpoken() || !calls_.empty(); }

protected:
    void TakeEvent(const json::Object& event) override {
        // Read before the choices, because the chunk that reports the usage may have an empty list
        // of them.
        if (const json::Object* usage = ObjectAt(event, "usage")) TakeUsage(*usage);
        const json::Array* const choices = ArrayAt(event, "choices");
        if (!choices || choices->empty() || !choices->front().is_object()) return;
        const json::Object& choice = choices->front().get_object();
        if (const json::Object* usage = ObjectAt(choice, "usage")) TakeUsage(*usage);
        if (const json::Object* delta = ObjectAt(choice, "delta")) {
            is_stream_ = true;
            TakeDelta(*delta);
        } else if (const json::Object* whole = ObjectAt(choice, "message"); whole && !is_stream_) {
            TakeDelta(*whole);  // some servers don't stream, and others repeat everything at the end
        }
        // Comes after the delta, so that text in the same chunk isn't lost when the reason ends
        // the answer or throws.
        if (const std::string_view reason = TextAt(choice, "finish_reason"); !reason.empty()) TakeEnd(reason, event);
    }

    void Complete() override {
        // Comes first, as it may still hand on text or reasoning, such as a "<thi" that never
        // became a tag.
        text_.End();
        for (auto& [index, part] : calls_) {
            FunctionCall& call = AddCall(std::move(part.id), std::move(part.name), part.arguments);
            // Keeps the model's own spelling if writing the parsed arguments again gives another
            // text, for example because of other spaces. ArgumentsOf() then sends back exactly
            // what the model wrote. That is why the arguments are not moved into AddCall().
            if (!call.args.empty() && json::Text(call.args) != part.arguments) call.written = std::move(part.arguments);
        }
        // The details win over the plain text. The member names matter, since MessageList() copies
        // them into the message as they are.
        if (!details_.empty()) reasoning_ = json::Object{{"reasoning_details", std::move(details_)}};
        else if (!reasoning_text_.empty()) reasoning_ = json::Object{{"reasoning_content", reasoning_text_}};
    }

private:
    struct CallParts {
        std::string id;
        std::string name;
        std::string arguments;
    };

    json::Array MessageList() const {
        json::Array list;
        const Message* previous = nullptr;
        for (const Message* message : Messages()) {
            // A failed request leaves a question without an answer, and some models refuse two of them in a row.
            if (previous && IsText(*previous) && IsText(*message) && previous->role == message->role) {
                // An unanswered "A" followed by "B" becomes "A\n\nB". `previous` stays at the
                // first of them, which is the one that list.back() was made from, so a third
                // message joins as well.
                list.back().get_object()["content"].get_string().append("\n\n" + message->content);
                continue;
            }
            previous = message;
            json::Object one{{"role", message->role}, {"content", ContentOf(*message)}};
            // CallsOf() passes its ids through the same function, so that result and call still
            // match.
            if (message->role == "tool") one["tool_call_id"] = SafeCallId(message->toolCallId);
            if (!message->toolCalls.empty()) one["tool_calls"] = CallsOf(*message);
            if (const json::Value* reasoning = ReasoningOf(*message))
                for (const auto& [key, value] : reasoning->get_object()) one[key] = value;
            else if (call_.provider.demandsReasoning && !message->toolCalls.empty()) one["reasoning_content"] = "";
            list.push_back(std::move(one));
        }
        return list;
    }

    static std::string ArgumentsOf(const FunctionCall& call) {
        return call.written.empty() ? json::Text(call.args) : call.written;
    }

    static json::Array CallsOf(const Message& message) {
        json::Array calls;
        for (const FunctionCall& call : message.toolCalls)
            calls.push_back(
                json::Object{{"id", SafeCallId(call.id)},
                             {"type", "function"},
                             {"function", json::Object{{"name", call.name}, {"arguments", ArgumentsOf(call)}}}});
        return calls;
    }

    void TakeDelta(const json::Object& delta) {
        const json::Array* const details = ArrayAt(delta, "reasoning_details");
        std::string_view reasoning = TextAt(delta, "reasoning_content");
        // Servers use one name or the other. Reading the second only when the first is empty keeps
        // the reasoning of those that send both from appearing twice.
        if (reasoning.empty()) reasoning = TextAt(delta, "reasoning");
        AddReasoning(reasoning);
        // The text of the details is shown only if the delta had no plain reasoning, but the
        // details are stored in either case.
        if (details)
            for (const json::Value& detail : *details)
                if (detail.is_object()) TakeDetail(detail.get_object(), reasoning.empty());
        text_.Add(TextAt(delta, "content"));
        // Some servers send the content as a list of parts instead of a string.
        if (const json::Array* parts = ArrayAt(delta, "content"))
            for (const json::Value& part : *parts)
                if (part.is_object()) text_.Add(TextAt(part.get_object(), "text"));
        if (const json::Array* calls = ArrayAt(delta, "tool_calls"))
            for (const json::Value& call : *calls)
                if (call.is_object()) TakeCall(call.get_object());
    }

    // The details come in pieces, too: texts with the same index belong together.
    void TakeDetail(const json::Object& piece, bool is_news) {
        if (is_news) AddReasoning(TextAt(piece, "text"));
        json::Object* last = details_.empty() ? nullptr : details_.back().if_object();
        // A new entry begins when type or index changes, and a piece with "data" always stands
        // alone. Otherwise the piece is merged: "Let" and " me" with the same type and index
        // become "Let me".
        if (!last || TextAt(*last, "type") != TextAt(piece, "type") ||
            NumberAt(*last, "index") != NumberAt(piece, "index") || piece.contains("data")) {
            details_.push_back(piece);
            return;
        }
        for (const auto& [key, value] : piece) {
            json::Value& target = (*last)[key];
            // Only these two members grow. Others, like the type, come whole and replace the
            // earlier value, and a null changes nothing.
            const bool grows = (key == "text" || key == "summary") && target.is_string() && value.is_string();
            if (grows) target.get_string().append(value.get_string());
            else if (!value.is_null()) target = value;
        }
    }

    void TakeCall(const json::Object& piece) {
        const std::string_view id = TextAt(piece, "id");
        std::int64_t index = NumberAt(piece, "index");
        // Some servers number no calls, and only a new id tells that the next one begins.
        if (!piece.contains("index") && !calls_.empty()) {
            // A piece without an index belongs to the latest call unless it brings another id.
            // After call 0 with the id "a", a piece with "a" or no id adds to call 0, and one with
            // "b" opens call 1.
            index = calls_.rbegin()->first;
            if (!id.empty() && id != calls_[index].id) ++index;
        }
        CallParts& call = calls_[index];
        // The first id and name that aren't empty stay, even if later pieces repeat them. Only the
        // arguments are appended.
        if (call.id.empty()) call.id = id;
        const json::Object* const function = ObjectAt(piece, "function");
        if (!function) return;
        if (call.name.empty()) call.name = TextAt(*function, "name");
        // Arguments that come as an object are complete, so they replace the text instead of
        // adding to it.
        if (const json::Object* whole = ObjectAt(*function, "arguments")) call.arguments = json::Text(*whole);
        else call.arguments += TextAt(*function, "arguments");
    }

    void TakeUsage(const json::Object& usage) {
        StreamUsage& total = Usage();
        total.promptTokens = NumberAt(usage, "prompt_tokens");
        total.completionTokens = NumberAt(usage, "completion_tokens");
        total.totalTokens = NumberAt(usage, "total_tokens");
        const json::Object* const details = ObjectAt(usage, "prompt_tokens_details");
        // Providers report cached tokens under different names, so the largest of the three
        // numbers is taken.
        total.cachedTokens = std::max({details ? NumberAt(*details, "cached_tokens") : 0,
                                       NumberAt(usage, "prompt_cache_hit_tokens"), NumberAt(usage, "cached_tokens")});
    }

    void TakeEnd(std::string_view reason, const json::Object& event) {
        // These reasons mean that the answer failed, and the whole event is kept as the
        // explanation. Reasons that aren't named in this method, such as "tool_calls", count as a
        // regular end.
        for (const std::string_view failure :
             {"content_filter", "sensitive", "error", "network_error", "insufficient_system_resource"})
            if (reason == failure) throw Refusal{json::Text(event)};
        if (reason == "length" || reason == "model_context_window_exceeded") StopAtLimit();
        else Stop();
    }

    // Only the content goes through this. Reasoning in members of its own goes straight to
    // AddReasoning().
    ThinkBlock text_{[this](std::string_view piece) { AddText(piece); },
                     [this](std::string_view piece) { AddReasoning(piece); }};
    // The order by index matters: TakeCall() finds the latest call at the end, and Complete()
    // hands the calls over in sequence.
    std::map<std::int64_t, CallParts> calls_;
    json::Array details_;
    bool is_stream_ = false;
};

}  // namespace

std::unique_ptr<Exchange> NewOpenAiExchange(const Call& call) { return std::make_unique<OpenAiExchange>(call); }

}  // namespace ai
