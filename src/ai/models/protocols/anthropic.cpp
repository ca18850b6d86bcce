/*
 * Builds a request from a conversation and puts the streamed answer together again. Body() makes
 * the messages through Turns() and BlocksOf(). While events arrive, text and reasoning go to the
 * caller at once, and blocks_ and inputs_ grow under each block's index. Complete() then makes the
 * calls out of both. If there was reasoning, it also keeps all blocks of the answer, and
 * BlocksOf() weaves them into a later request to the same model.
 */
#include <map>

#include "ai/models/images.h"
#include "ai/models/protocols/exchange.h"

// Anthropic's Messages API.
namespace ai {
namespace {

constexpr std::int64_t kUsualMaxTokens = 16'000;  // the API demands a limit

json::Object TextBlock(std::string_view text) { return {{"type", "text"}, {"text", text}}; }

json::Object ImageBlock(const std::string& address) {
    // Without a type the address itself is sent, for the provider to fetch. Otherwise the image
    // travels within the request.
    const Image image = ReadDataUrl(address);
    json::Object source{{"type", "url"}, {"url", address}};
    if (!image.type.empty()) source = {{"type", "base64"}, {"media_type", image.type}, {"data", image.base64}};
    return {{"type", "image"}, {"source", std::move(source)}};
}

json::Object CallBlock(const FunctionCall& call) {
    // BlocksOf() changes the id of a result in the same way, so the two still match: "a.1" becomes
    // "a_1" in both.
    return {{"type", "tool_use"}, {"id", SafeCallId(call.id)}, {"name", call.name}, {"input", call.args}};
}

// Blocks without a "text", such as thinking or calls, add nothing. Each element must be an object,
// as those from Complete() are.
std::string TextIn(const json::Array& blocks) {
    std::string text;
    for (const json::Value& block : blocks) text += TextAt(block.get_object(), "text");
    return text;
}

class AnthropicExchange final : public Exchange {
public:
    using Exchange::Exchange;

    std::string Path() const override { return "/v1/messages"; }

    // The key goes into a header of its own instead of the "Authorization" of the base class, and
    // the API demands a version with each request.
    void Authorize(http::Headers& headers) const override {
        headers.Add("x-api-key", call_.key);
        headers.Add("anthropic-version", "2023-06-01");
    }

    json::Object Body() const override {
        json::Object body{{"model", call_.model},
                          {"max_tokens", call_.maxTokens > 0 ? call_.maxTokens : kUsualMaxTokens},
                          {"messages", Turns()},
                          {"stream", true},
                          {"cache_control", json::Object{{"type", "ephemeral"}}}};
        // The API has no "system" role among its turns, so Messages(true) leaves those messages
        // out and their text goes here.
        if (const std::string system = SystemText(); !system.empty()) body["system"] = system;
        if (Sends(Option::Temperature)) body["temperature"] = call_.request.temperature;
        // Set after the fields above, so a switch that names one of them replaces its value. An
        // empty switch changes nothing.
        for (const auto& [key, value] : ThinkingSwitch()) body[key] = value;
        json::Array tools;
        for (const ToolSchema& tool : call_.request.tools)
            tools.push_back(json::Object{{"name", tool.name},
                                         {"description", tool.description},
                                         {"input_schema", CompleteSchema(tool.parameters)}});
        if (!tools.empty()) body["tools"] = std::move(tools);
        return body;
    }

    // A reply may begin with a call and no text. TakeDelta() makes an entry in inputs_ for each
    // delta, so the first piece of a call's arguments counts.
    bool HasBegun() const override { return HasSpoken() || !inputs_.empty(); }

protected:
    // "message_start" brings the first figures, the block events bring the content, and
    // "message_delta" brings the reason for the end with the last figures. Other types, such as
    // "ping", are passed over.
    void TakeEvent(const json::Object& event) override {
        const std::string_view type = TextAt(event, "type");
        if (type == "message_start") {
            const json::Object* const message = ObjectAt(event, "message");
            if (const json::Object* usage = message ? ObjectAt(*message, "usage") : nullptr) TakeUsage(*usage);
        } else if (type == "content_block_start") {
            if (const json::Object* block = ObjectAt(event, "content_block")) Begin(NumberAt(event, "index"), *block);
        } else if (type == "content_block_delta") {
            if (const json::Object* delta = ObjectAt(event, "delta")) TakeDelta(NumberAt(event, "index"), *delta);
        } else if (type == "message_delta") {
            if (const json::Object* usage = ObjectAt(event, "usage")) TakeUsage(*usage);
            const json::Object* const delta = ObjectAt(event, "delta");
            if (delta) TakeEnd(TextAt(*delta, "stop_reason"), event);
        }
    }

    void Complete() override {
        json::Array blocks;
        bool has_reasoning = false;
        // The map runs by index, so calls are added in the order of their blocks. BlocksOf()
        // relies on this when it pairs them again.
        for (auto& [index, block] : blocks_) {
            const std::string_view type = TextAt(block, "type");
            if (type == "tool_use") {
                // The arguments come from the gathered pieces, not from the block's own "input",
                // which stays as it was at the start. A call without pieces gets "", which
                // AddCall() takes as no arguments.
                AddCall(std::string(TextAt(block, "id")), std::string(TextAt(block, "name")), inputs_[index]);
            } else if (type == "thinking" || type == "redacted_thinking") {
                has_reasoning = true;
            }
            // Must come last, as `type` points into the block.
            blocks.push_back(std::move(block));
        }
        if (has_reasoning) reasoning_ = std::move(blocks);
    }

private:
    // Turns of the same side become one message.
    json::Array Turns() const {
        // Results of calls count as the user's. So user, assistant with two calls, tool, tool,
        // user become three messages, and the last one holds both results and the new text.
        json::Array turns;
        for (const Message* message : Messages(true)) {
            const std::string_view role = message->role == "assistant" ? "assistant" : "user";
            if (turns.empty() || TextAt(turns.back().get_object(), "role") != role)
                turns.push_back(json::Object{{"role", role}, {"content", json::Array()}});
            json::Array& content = turns.back().get_object()["content"].get_array();
            for (json::Value& block : BlocksOf(*message)) content.push_back(std::move(block));
        }
        return turns;
    }

    json::Array BlocksOf(const Message& message) const {
        json::Array blocks;
        if (message.role == "tool") {
            json::Object result{{"type", "tool_result"}, {"tool_use_id", SafeCallId(message.toolCallId)}};
            if (!message.content.empty()) result["content"] = message.content;
            blocks.push_back(std::move(result));
            return blocks;
        }
        const json::Value* const reasoning = ReasoningOf(message);
        // Without reasoning from this model the loop below has nothing to do, and the message is
        // built from its text, images and calls alone.
        const json::Array made = reasoning ? reasoning->get_array() : json::Array();
        // The caller may have changed text and calls. The rest goes back as it was, and in its place.
        const bool has_same_text = TextIn(made) == message.content;
        // Starts as true for a message without text, because the API refuses empty text blocks.
        bool has_text = message.content.empty();
        // Calls are paired with the kept blocks by position, not by id.
        auto call = message.toolCalls.begin();
        const auto add_text = [&] {
            if (!has_text) blocks.push_back(TextBlock(message.content));
            has_text = true;
        };
        // Take kept blocks of thinking, "Hi" and one call, and a message that now says "Hello" and
        // has two calls. The thinking goes back as it is, "Hello" takes the place of "Hi", the
        // first call fills the kept call's place, and the second follows after the loop.
        for (const json::Value& block : made) {
            const std::string_view type = TextAt(block.get_object(), "type");
            if (type == "tool_use") {
                // A kept call beyond the message's last one is dropped.
                if (call != message.toolCalls.end()) blocks.push_back(CallBlock(*call++));
            } else if (type != "text") {
                blocks.push_back(block);
            } else if (!has_same_text) {
                add_text();
            } else if (!TextAt(block.get_object(), "text").empty()) {
                blocks.push_back(block);
                has_text = true;
            }
        }
        // Does nothing if the loop has already placed the text.
        add_text();
        for (const std::string& image : message.images) blocks.push_back(ImageBlock(image));
        for (; call != message.toolCalls.end(); ++call) blocks.push_back(CallBlock(*call));
        return blocks;
    }

    void Begin(std::int64_t index, const json::Object& block) {
        blocks_[index] = block;
        AddText(TextAt(block, "text"));
        AddReasoning(TextAt(block, "thinking"));
    }

    void TakeDelta(std::int64_t index, const json::Object& delta) {
        for (const std::string_view key : {"text", "thinking", "signature"}) {
            // Without this check, each delta would leave empty fields in a block that must go back
            // unchanged.
            if (!delta.contains(key)) continue;
            json::Value& target = blocks_[index][key];
            // A field that the block didn't have is null here and can't be appended to.
            if (!target.is_string()) target.emplace_string();
            target.get_string().append(TextAt(delta, key));
        }
        AddText(TextAt(delta, "text"));
        AddReasoning(TextAt(delta, "thinking"));
        inputs_[index] += TextAt(delta, "partial_json");
    }

    // Newer figures replace older ones and are not added up. After 10 input, 100 read from the
    // cache and 5 written to it, the prompt has 115 tokens. If a later event gives only 40 output
    // tokens, the 115 stay.
    void TakeUsage(const json::Object& usage) {
        // The last event repeats only some of the figures.
        for (const char* key :
             {"input_tokens", "cache_read_input_tokens", "cache_creation_input_tokens", "output_tokens"})
            if (const json::Value* value = usage.if_contains(key); value && value->is_int64())
                figures_[key] = value->get_int64();
        StreamUsage& total = Usage();
        total.cachedTokens = figures_["cache_read_input_tokens"];
        total.promptTokens = figures_["input_tokens"] + total.cachedTokens + figures_["cache_creation_input_tokens"];
        total.completionTokens = figures_["output_tokens"];
    }

    void TakeEnd(std::string_view reason, const json::Object& event) {
        // A "message_delta" may come without a reason, and the answer then isn't complete yet.
        if (reason.empty()) return;
        // Thrown even if pieces of text have already reached the caller.
        if (reason == "refusal" || reason == "schema_enforcement_failed") throw Refusal{json::Text(event)};
        if (reason == "max_tokens" || reason == "model_context_window_exceeded") StopAtLimit();
        else Stop();
    }

    // By the index that the events give, since deltas name their block only by it.
    std::map<std::int64_t, json::Object> blocks_;
    std::map<std::int64_t, std::string> inputs_;  // of the calls, as JSON text
    // The latest value of each figure under its name in the API. One that never came reads as 0.
    std::map<std::string, std::int64_t> figures_;
};

}  // namespace

std::unique_ptr<Exchange> NewAnthropicExchange(const Call& call) { return std::make_unique<AnthropicExchange>(call); }

}  // namespace ai
