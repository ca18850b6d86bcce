/*
 * Turns a call into a request to Gemini's streaming endpoint and reads the events of the answer.
 * Body() builds the conversation through Turns() and PartsOf(). TakeEvent() handles usage and a
 * blocked prompt first, then the parts of the first candidate, then the reason for the end.
 * Signatures that arrive with function calls gather in signatures_ and leave through Complete() as
 * the reasoning, where PartsOf() finds them again once the message goes back to the model.
 */
#include "ai/models/images.h"
#include "ai/models/protocols/exchange.h"

// Google's Gemini API.
namespace ai {
namespace {

// Takes the place of a signature that is lost, for example because another model made the call.
constexpr std::string_view kNoSignature = "skip_thought_signature_validator";

class GeminiExchange final : public Exchange {
public:
    using Exchange::Exchange;

    std::string Path() const override {
        // The name is encoded because it becomes part of the path. With alt=sse the answer comes
        // as server-sent events instead of one long JSON array.
        return "/models/" + http::EncodePercent(call_.model) + ":streamGenerateContent?alt=sse";
    }

    void Authorize(http::Headers& headers) const override { headers.Add("x-goog-api-key", call_.key); }

    json::Object Body() const override {
        json::Object body{{"contents", Turns()}};
        // Gemini takes the system text in a member of its own, as contents know only the roles
        // "user" and "model".
        if (const std::string system = SystemText(); !system.empty())
            body["systemInstruction"] = json::Object{{"parts", json::Array{json::Object{{"text", system}}}}};
        // Thinking, temperature and the token limit share one generationConfig, so the switch is
        // the start and the others join it. If nothing applies, the member is left out.
        json::Object generation = ThinkingSwitch();
        if (Sends(Option::Temperature)) generation["temperature"] = call_.request.temperature;
        if (call_.maxTokens > 0) generation["maxOutputTokens"] = call_.maxTokens;
        if (!generation.empty()) body["generationConfig"] = std::move(generation);
        json::Array functions;
        for (const ToolSchema& tool : call_.request.tools)
            functions.push_back(json::Object{{"name", tool.name},
                                             {"description", tool.description},
                                             {"parametersJsonSchema", CompleteSchema(tool.parameters)}});
        if (!functions.empty())
            body["tools"] = json::Array{json::Object{{"functionDeclarations", std::move(functions)}}};
        return body;
    }

protected:
    void TakeEvent(const json::Object& event) override {
        if (const json::Object* usage = ObjectAt(event, "usageMetadata")) TakeUsage(*usage);
        const json::Object* const feedback = ObjectAt(event, "promptFeedback");
        // This has to come before the return below: a blocked prompt may bring no candidates, and
        // the refusal would go unnoticed.
        if (feedback && !TextAt(*feedback, "blockReason").empty()) throw Refusal{json::Text(event)};
        const json::Array* const candidates = ArrayAt(event, "candidates");
        if (!candidates || candidates->empty() || !candidates->front().is_object()) return;
        const json::Object& candidate = candidates->front().get_object();
        const json::Object* const content = ObjectAt(candidate, "content");
        if (const json::Array* parts = content ? ArrayAt(*content, "parts") : nullptr)
            for (const json::Value& part : *parts)
                if (part.is_object()) TakePart(part.get_object());
        // Looked at after the parts, so that text in the last event is handed on before the answer
        // stops or fails. A reason other than these two, such as "SAFETY", counts as a refusal.
        const std::string_view reason = TextAt(candidate, "finishReason");
        if (reason == "STOP") Stop();
        else if (reason == "MAX_TOKENS") StopAtLimit();
        else if (!reason.empty()) throw Refusal{json::Text(event)};
    }

    void Complete() override {
        if (!signatures_.empty()) reasoning_ = std::move(signatures_);
    }

private:
    // Turns of the same side become one message.
    json::Array Turns() const {
        json::Array turns;
        for (const Message* message : Messages(true)) {
            const std::string_view role = message->role == "assistant" ? "model" : "user";
            // Everything but the assistant counts as "user". An assistant message with two calls,
            // their two results and a new question thus become one "model" message and one "user"
            // message with three parts or more.
            if (turns.empty() || TextAt(turns.back().get_object(), "role") != role)
                turns.push_back(json::Object{{"role", role}, {"parts", json::Array()}});
            json::Array& parts = turns.back().get_object()["parts"].get_array();
            for (json::Value& part : PartsOf(*message)) parts.push_back(std::move(part));
        }
        return turns;
    }

    json::Array PartsOf(const Message& message) const {
        json::Array parts;
        if (message.role == "tool") {
            // The content is a string, but Gemini expects an object as the response, hence the
            // wrapping in "result".
            parts.push_back(json::Object{
                {"functionResponse",
                 json::Object{{"name", NameOf(message)}, {"response", json::Object{{"result", message.content}}}}}});
            return parts;
        }
        if (!message.content.empty()) parts.push_back(json::Object{{"text", message.content}});
        for (const std::string& address : message.images) {
            const Image image = ReadDataUrl(address);
            parts.push_back(
                json::Object{{"inlineData", json::Object{{"mimeType", image.type}, {"data", image.base64}}}});
        }
        // If present, this is the object from Complete(), with the calls' ids as keys. Then each
        // call gets its own signature, or none if its id isn't listed. Only without the object
        // does the first call get kNoSignature.
        const json::Value* const signatures = ReasoningOf(message);
        for (const FunctionCall& call : message.toolCalls) {
            json::Object part{{"functionCall", json::Object{{"name", call.name}, {"args", call.args}}}};
            // Of calls that were made at once only the first is signed.
            const std::string_view signature = signatures ? TextAt(signatures->get_object(), call.id)
                                               : &call == &message.toolCalls.front() ? kNoSignature
                                                                                     : std::string_view();
            if (!signature.empty()) part["thoughtSignature"] = signature;
            parts.push_back(std::move(part));
        }
        return parts;
    }

    // The function that a result belongs to.
    std::string NameOf(const Message& result) const {
        // The result's own name comes first. Otherwise the call with the same id is searched for
        // in the whole request.
        if (!result.name.empty()) return result.name;
        for (const Message& message : call_.request.messages)
            for (const FunctionCall& call : message.toolCalls)
                if (call.id == result.toolCallId) return call.name;
        return "unknown";
    }

    void TakePart(const json::Object& part) {
        const json::Value* const thought = part.if_contains("thought");
        // A thought ends here, so its text never reaches AddText().
        if (thought && thought->is_bool() && thought->get_bool()) return AddReasoning(TextAt(part, "text"));
        AddText(TextAt(part, "text"));
        const json::Object* const call = ObjectAt(part, "functionCall");
        if (!call) return;
        const json::Object* const args = ObjectAt(*call, "args");
        // The key is the id that the call has after AddCall(), not the one in the part, because
        // PartsOf() looks signatures up by the call's id.
        const std::string id =
            AddCall(std::string(TextAt(*call, "id")), std::string(TextAt(*call, "name")), args ? json::Text(*args) : "")
                .id;
        if (const std::string_view signature = TextAt(part, "thoughtSignature"); !signature.empty())
            signatures_[id] = signature;
    }

    void TakeUsage(const json::Object& usage) {
        // The numbers replace those of earlier events instead of adding to them. Thoughts count as
        // completion: 120 tokens for candidates and 300 for thoughts make 420.
        StreamUsage& total = Usage();
        total.promptTokens = NumberAt(usage, "promptTokenCount");
        total.completionTokens = NumberAt(usage, "candidatesTokenCount") + NumberAt(usage, "thoughtsTokenCount");
        total.totalTokens = NumberAt(usage, "totalTokenCount");
        total.cachedTokens = NumberAt(usage, "cachedContentTokenCount");
    }

    json::Object signatures_;  // by the calls' ids
};

}  // namespace

std::unique_ptr<Exchange> NewGeminiExchange(const Call& call) { return std::make_unique<GeminiExchange>(call); }

}  // namespace ai
