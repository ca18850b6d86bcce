#include "agents/hosts/message_meta.h"

#include "base/json/sort_keys.h"

namespace agents {
namespace {

template <class T>
void ReadMember(const json::Object& meta, std::string_view key, T& target) {
    const json::Value* const value = meta.if_contains(key);
    if (!value) return;
    try {
        json::Read(*value, target);
    } catch (const base::Error&) {
        target = T();
    }
}

}  // namespace

std::string MessageMeta::Text() const {
    json::Object meta;
    const auto add = [&](std::string_view key, const auto& value) {
        if (json::IsEmpty(value)) return;
        json::Value sorted = json::ToValue(value);
        json::SortKeys(sorted);
        meta.emplace(key, std::move(sorted));
    };
    add("thinking", thinking);
    if (images.is_array()) add("images", images.get_array());
    add("usage", usage);
    add("tool_call_id", toolCallId);
    add("name", name);
    add("status", status);
    if (cost) meta.emplace("cost", *cost);
    add("children", children);
    json::Array calls;
    for (const ai::FunctionCall& call : toolCalls)
        calls.push_back(json::Object{{"id", call.id}, {"name", call.name}, {"arguments", call.args}});
    add("tool_calls", calls);
    add("followupQuestion", followupQuestion);
    add("summary", summary);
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
    const json::Object* const meta = value.if_object();
    if (!meta) return read;
    ReadMember(*meta, "thinking", read.thinking);
    ReadMember(*meta, "images", read.images);
    ReadMember(*meta, "usage", read.usage);
    ReadMember(*meta, "tool_call_id", read.toolCallId);
    ReadMember(*meta, "name", read.name);
    ReadMember(*meta, "status", read.status);
    ReadMember(*meta, "cost", read.cost);
    ReadMember(*meta, "children", read.children);
    ReadMember(*meta, "tool_calls", read.toolCalls);
    ReadMember(*meta, "followupQuestion", read.followupQuestion);
    ReadMember(*meta, "summary", read.summary);
    return read;
}

}  // namespace agents
