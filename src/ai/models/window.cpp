#include "ai/models/window.h"

#include <algorithm>

namespace ai {
namespace {

// Models scale a picture down, so that its bytes say nothing.
constexpr std::int64_t kPictureTokens = 1500;
constexpr std::int64_t kMessageTokens = 4;

std::int64_t TokensIn(std::size_t bytes) { return static_cast<std::int64_t>(bytes / kBytesPerToken); }

// Arguments and reasoning go back to the model, too.
std::size_t BytesOf(const json::Value& value) {
    std::size_t bytes = 1;
    if (value.is_string()) bytes = value.get_string().size();
    if (value.is_array())
        for (const json::Value& each : value.get_array()) bytes += BytesOf(each);
    if (value.is_object())
        for (const auto& [key, each] : value.get_object()) bytes += key.size() + BytesOf(each);
    return bytes;
}

// The newest question, or the end when there is none.
std::size_t QuestionIn(const std::vector<Message>& messages) {
    for (std::size_t at = messages.size(); at-- > 0;)
        if (messages[at].role == "user" && !messages[at].isSummary) return at;
    return messages.size();
}

// Leaves out messages from `first` on, always up to another one of this role. Those from `last` on stay.
void LeaveOut(std::vector<Message>& messages, std::size_t first, std::size_t last, std::string_view role,
              std::int64_t max) {
    std::int64_t tokens = TokensOf(messages);
    std::size_t end = first;
    while (tokens > max && end < last) {
        do tokens -= TokensOf(messages[end++]);
        while (end < last && messages[end].role != role);
    }
    const auto begin = messages.begin();
    messages.erase(begin + static_cast<std::ptrdiff_t>(first), begin + static_cast<std::ptrdiff_t>(end));
}

}  // namespace

std::int64_t Window::Room(const std::vector<ToolSchema>& tools) const {
    const std::int64_t room = size - (reserve > 0 ? reserve : size / 5) - TokensOf(tools);
    // Many tools may fill a small window by the estimate, which errs on the safe side.
    return std::max(room, size / 4);
}

std::int64_t TokensOf(std::string_view text) { return TokensIn(text.size()) + kMessageTokens; }

std::int64_t TokensOf(const Message& message) {
    std::size_t bytes = message.content.size();
    for (const FunctionCall& call : message.toolCalls)
        for (const auto& [key, value] : call.args) bytes += key.size() + BytesOf(value);
    if (message.reasoning) bytes += BytesOf(message.reasoning->parts);
    return TokensIn(bytes) + std::ssize(message.images) * kPictureTokens + kMessageTokens;
}

std::int64_t TokensOf(const std::vector<Message>& messages) {
    std::int64_t sum = 0;
    for (const Message& message : messages) sum += TokensOf(message);
    return sum;
}

std::int64_t TokensOf(const std::vector<ToolSchema>& tools) {
    std::size_t bytes = 0;
    for (const ToolSchema& tool : tools) bytes += tool.name.size() + tool.description.size() + BytesOf(tool.parameters);
    return TokensIn(bytes);
}

void LeaveOutEarlier(std::vector<Message>& messages, std::int64_t max) {
    const auto first = std::ranges::find_if(
        messages, [](const Message& message) { return message.role != "system" && !message.isSummary; });
    LeaveOut(messages, static_cast<std::size_t>(first - messages.begin()), QuestionIn(messages), "user", max);
}

void LeaveOutOldest(std::vector<Message>& messages, std::int64_t max) {
    LeaveOutEarlier(messages, max);
    std::size_t newest = messages.size();
    while (newest > 0 && messages[newest - 1].role != "assistant") --newest;
    const std::size_t question = QuestionIn(messages);
    if (newest > question + 1) LeaveOut(messages, question + 1, newest - 1, "assistant", max);
}

}  // namespace ai
