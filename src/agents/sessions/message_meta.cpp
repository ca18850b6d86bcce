/*
 * Turns the meta of a message into JSON text and back. Text() writes what isn't empty; Read()
 * takes the known members out of the parsed object one by one and keeps the remainder in `others`,
 * which Text() writes out again, so unknown members survive the round trip. A new member therefore
 * needs a line in both. Tool calls have their own helpers on either side.
 */
#include "agents/sessions/message_meta.h"

#include "base/json/sort_keys.h"

namespace agents {
namespace {

constexpr std::string_view kWritten = "written";

// Moves a member out of `meta`. One of another type is dropped.
template <class T>
void TakeMember(json::Object& meta, std::string_view key, T& target) {
    const json::Value* const value = meta.if_contains(key);
    if (!value) return;
    try {
        json::Read(*value, target);
    } catch (const base::Error&) {
        // A failed read may have filled part of the target, so it starts afresh.
        target = T();
    }
    // `value` points into `meta`, so the erasing comes last. It also happens after a failed read,
    // which keeps the bad member out of `others`.
    meta.erase(key);
}

// The arguments keep their order: the model's provider gets the same text again.
json::Array ListOf(const std::vector<ai::FunctionCall>& calls) {
    json::Array list;
    for (const ai::FunctionCall& call : calls) {
        json::Object one{{"id", call.id}, {"name", call.name}, {"arguments", call.args}};
        if (!call.written.empty()) one.emplace(kWritten, call.written);
        list.push_back(std::move(one));
    }
    return list;
}

void TakeCalls(json::Object& meta, std::vector<ai::FunctionCall>& calls) {
    // A copy, because TakeMember erases the member and `written` is still needed from it.
    const json::Value list = meta.contains("tool_calls") ? meta.at("tool_calls") : json::Value();
    TakeMember(meta, "tool_calls", calls);
    // A missing or mistyped list leaves `calls` empty, and then the list is never opened as an
    // array.
    for (std::size_t at = 0; at < calls.size(); ++at)
        if (const json::Value* written = list.get_array()[at].get_object().if_contains(kWritten))
            if (written->is_string()) calls[at].written = written->get_string();
}

}  // namespace

std::string MessageMeta::Text() const {
    json::Object meta;
    const auto add = [&](std::string_view key, const auto& value) {
        if (json::IsEmpty(value)) return;
        json::Value sorted = json::ToValue(value);
        // Sorting would disturb the arguments of tool calls, which is why those don't pass through
        // here.
        json::SortKeys(sorted);
        meta.emplace(key, std::move(sorted));
    };
    add("thinking", thinking);
    if (images.is_array()) add("images", images.get_array());
    add("usage", usage);
    add("total", total);
    add("tool_call_id", toolCallId);
    add("name", name);
    add("status", status);
    if (hasFailed) meta.emplace("hasFailed", true);
    // Tested for presence and not for emptiness: a tool that took 0 seconds still gets its cost
    // written.
    if (cost) meta.emplace("cost", *cost);
    add("children", children);
    if (!toolCalls.empty()) meta.emplace("tool_calls", ListOf(toolCalls));
    add("followupQuestion", followupQuestion);
    add("summary", summary);
    add("text", text);
    add("failure", failure);
    // emplace doesn't replace a key that is there, so a known member wins over one of the same
    // name in `others`.
    for (const auto& [key, value] : others) meta.emplace(key, value);
    return meta.empty() ? "" : json::Text(meta, json::Escape::Html);
}

MessageMeta MessageMeta::Read(std::string_view text) {
    MessageMeta read;
    json::Value value;
    try {
        value = json::Parse(text);
    } catch (const base::Error&) {
        return read;
    }
    json::Object* const meta = value.if_object();
    // Valid JSON that is a list or a number ends here, with nothing read.
    if (!meta) return read;
    TakeMember(*meta, "thinking", read.thinking);
    TakeMember(*meta, "images", read.images);
    TakeMember(*meta, "usage", read.usage);
    TakeMember(*meta, "total", read.total);
    TakeMember(*meta, "tool_call_id", read.toolCallId);
    TakeMember(*meta, "name", read.name);
    TakeMember(*meta, "status", read.status);
    TakeMember(*meta, "hasFailed", read.hasFailed);
    TakeMember(*meta, "cost", read.cost);
    TakeMember(*meta, "children", read.children);
    TakeCalls(*meta, read.toolCalls);
    TakeMember(*meta, "followupQuestion", read.followupQuestion);
    TakeMember(*meta, "summary", read.summary);
    TakeMember(*meta, "text", read.text);
    TakeMember(*meta, "failure", read.failure);
    // This has to stay behind the last TakeMember, or known members would land in `others` too.
    read.others = std::move(*meta);
    return read;
}

}  // namespace agents
