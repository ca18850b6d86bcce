/*
 * Keeps the messages of a conversation as shared parts, and writes each part down as JSON at most
 * once. Add compares the new request with the last one, reuses the parts that are the same and
 * makes new ones from the first difference on. The Request that it returns holds its own pointers,
 * so it stays as it was while the conversation goes on. Its Text joins the parts later, on the
 * writer's thread.
 */
#include "agents/tracing/traced_requests.h"

#include <fmt/format.h>

#include <algorithm>

#include "agents/tools/platform/secrets.h"
#include "agents/tracing/payload.h"
#include "base/json/json.h"

namespace agents {

// A message, or all tools.
struct TracedRequests::Part {
    // Both are const because Add compares them on the run's thread while the writer's thread may
    // be filling `text`.
    const ai::Message message;
    const std::vector<ai::ToolSchema> tools;
    std::string text = {};  // made at first need, on the writer's thread

    const std::string& Text() {
        if (!text.empty()) return text;
        if (!tools.empty()) {
            json::Array all;
            for (const ai::ToolSchema& tool : tools) {
                json::Object schema{{"name", tool.name}};
                if (!tool.description.empty()) schema.emplace("description", tool.description);
                if (!tool.parameters.empty()) schema.emplace("parameters", tool.parameters);
                all.push_back(std::move(schema));
            }
            return text = json::Text(all, json::Escape::Html);
        }
        // Changes go into a copy: the original is still needed whole for comparisons with later
        // requests.
        ai::Message shown = message;
        for (ai::FunctionCall& call : shown.toolCalls) call = WithoutSecrets({call});
        for (std::string& image : shown.images) image = kTracedImage;
        return text = json::Text(json::ToValue(shown), json::Escape::Html);
    }
};

namespace {

std::size_t SizeOf(const ai::Message& message) {
    std::size_t bytes = message.content.size();
    // Counts a picture as the placeholder that Text writes for it, not by its data.
    bytes += message.images.size() * kTracedImage.size();
    // Their arguments, which mostly are files and documents.
    for (const ai::FunctionCall& call : message.toolCalls)
        for (const auto& [name, value] : call.args)
            if (value.is_string()) bytes += value.get_string().size();
    return bytes;
}

// A call's arguments never change.
bool IsSame(const ai::Message& one, const ai::Message& other) {
    return one.role == other.role && one.toolCallId == other.toolCallId && one.content == other.content &&
           one.images == other.images &&
           std::ranges::equal(one.toolCalls, other.toolCalls, {}, &ai::FunctionCall::id, &ai::FunctionCall::id);
}

}  // namespace

TracedRequests::Request TracedRequests::Add(std::string_view product, std::string_view model, const Messages& messages,
                                            const std::vector<ai::ToolSchema>& tools) {
    Request request{.product = std::string(product), .model = std::string(model)};
    // A shorter conversation than the last one drops the parts beyond its end.
    messages_.resize(std::min(messages_.size(), messages.size()));
    for (std::size_t at = 0; at < messages.size(); ++at) {
        const std::size_t size = SizeOf(messages[at]);
        request.size += size;
        if (at < messages_.size() && IsSame(messages_[at]->message, messages[at])) continue;
        // From the first difference on, the old parts are dropped and each message counts as new.
        // With five parts and a change in the third message, two parts stay, and `newBytes` covers
        // the third and all after it.
        messages_.resize(at);
        messages_.push_back(std::make_shared<Part>(Part{.message = messages[at]}));
        request.newBytes += size;
    }
    // Tools count as the same while their names are the same in the same order.
    if (!tools_ || !std::ranges::equal(tools_->tools, tools, {}, &ai::ToolSchema::name, &ai::ToolSchema::name))
        tools_ = std::make_shared<Part>(Part{.tools = tools});
    request.messages = messages_;
    request.tools = tools_;
    return request;
}

std::string TracedRequests::Request::Text() const {
    const auto quoted = [](const std::string& text) { return json::Text(json::Value(text), json::Escape::Html); };
    std::string text = "{\"model\":" + quoted(model);
    if (!product.empty()) text += ",\"product\":" + quoted(product);
    text += ",\"messages\":[";
    // `before` is empty for the first message and a comma for the later ones. The parts are
    // already JSON, so they are pasted in without being escaped again.
    for (std::string_view before; const auto& message : messages)
        text.append(std::exchange(before, ",")).append(message->Text());
    text += "]";
    if (!tools->tools.empty()) text += ",\"tools\":" + tools->Text();
    return text + fmt::format(",\"messageCount\":{}}}", messages.size());
}

}  // namespace agents
