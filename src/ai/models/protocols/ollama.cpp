/*
 * Speaks Ollama's chat API. Body() writes messages, pictures and options, and TakeEvent() passes
 * on thinking and text from each streamed object until the one that is marked as done brings the
 * token counts and the end. Calls with tools are refused on construction, so the rest of the class
 * doesn't deal with them.
 */
#include "ai/models/images.h"
#include "ai/models/protocols/exchange.h"
#include "base/error.h"

// The API of Ollama, which runs models on one's own machines.
namespace ai {
namespace {

class OllamaExchange final : public Exchange {
public:
    explicit OllamaExchange(const Call& call) : Exchange(call) {
        if (!call.request.tools.empty()) base::ThrowInvalid("the models of Ollama are offered no tools");
    }

    std::string Path() const override { return "/api/chat"; }

    json::Object Body() const override {
        json::Array messages;
        for (const Message* message : Messages()) {
            json::Object one{{"role", message->role}, {"content", message->content}};
            json::Array images;
            // Ollama wants the bare base64 data, without the type that a data URL carries.
            for (const std::string& image : message->images) images.push_back(json::Value(ReadDataUrl(image).base64));
            if (!images.empty()) one["images"] = std::move(images);
            messages.push_back(std::move(one));
        }
        json::Object body{{"model", call_.model}, {"messages", std::move(messages)}, {"stream", true}};
        // These members belong at the top level of the body, whereas temperature and limit go into
        // "options".
        for (const auto& [key, value] : ThinkingSwitch()) body[key] = value;
        json::Object options;
        if (Sends(Option::Temperature)) options["temperature"] = call_.request.temperature;
        if (call_.maxTokens > 0) options["num_predict"] = call_.maxTokens;
        if (!options.empty()) body["options"] = std::move(options);
        return body;
    }

protected:
    void TakeEvent(const json::Object& event) override {
        if (const json::Object* message = ObjectAt(event, "message")) {
            AddReasoning(TextAt(*message, "thinking"));
            AddText(TextAt(*message, "content"));
        }
        const json::Value* const done = event.if_contains("done");
        // Until "done" is true there are no counts to read, and the answer goes on.
        if (!done || !done->is_bool() || !done->get_bool()) return;
        Usage().promptTokens = NumberAt(event, "prompt_eval_count");
        Usage().completionTokens = NumberAt(event, "eval_count");
        // Any other reason, even a missing one, counts as a regular end.
        if (TextAt(event, "done_reason") == "length") StopAtLimit();
        else Stop();
    }
};

}  // namespace

std::unique_ptr<Exchange> NewOllamaExchange(const Call& call) { return std::make_unique<OllamaExchange>(call); }

}  // namespace ai
