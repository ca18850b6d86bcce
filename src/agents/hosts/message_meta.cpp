/*
 * Turns the extra fields of a message into one JSON text and back. Text leaves out what is empty,
 * and gives "" when nothing remains. Read takes the members it knows out of the parsed object and
 * keeps the rest in `others`, which Text writes again, so unknown members survive the round trip.
 * A new field needs the same key in both.
 */
#include "agents/hosts/message_meta.h"

#include "base/json/sort_keys.h"

namespace agents {
namespace {

// Moves a member out of `meta`. One of another type is dropped.
template <class T>
void TakeMember(json::Object& meta, std::string_view key, T& target) {
    const json::Value* const value = meta.if_contains(key);
    if (!value) return;
    try {
        json::Read(*value, target);
    } catch (const base::Error&) {
        // A read that failed halfway may have filled part of the target.
        target = T();
    }
    // Also reached after a failed read, so a member of the wrong type doesn't turn up in `others`.
    meta.erase(key);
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
    // Images of any other type than an array aren't written.
    if (images.is_array()) add("images", images.get_array());
    add("usage", usage);
    add("tool_call_id", toolCallId);
    add("name", name);
    add("status", status);
    // Presence decides here, not the value: a cost of 0 is written.
    if (cost) meta.emplace("cost", *cost);
    add("children", children);
    json::Array calls;
    for (const ai::FunctionCall& call : toolCalls)
        calls.push_back(json::Object{{"id", call.id}, {"name", call.name}, {"arguments", call.args}});
    add("tool_calls", calls);
    add("followupQuestion", followupQuestion);
    add("summary", summary);
    add("text", text);
    // Added last, since emplace keeps a key that is already there: a known field wins over a
    // namesake in `others`.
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
    if (!meta) return read;
    TakeMember(*meta, "thinking", read.thinking);
    TakeMember(*meta, "images", read.images);
    TakeMember(*meta, "usage", read.usage);
    TakeMember(*meta, "tool_call_id", read.toolCallId);
    TakeMember(*meta, "name", read.name);
    TakeMember(*meta, "status", read.status);
    TakeMember(*meta, "cost", read.cost);
    TakeMember(*meta, "children", read.children);
    TakeMember(*meta, "tool_calls", read.toolCalls);
    TakeMember(*meta, "followupQuestion", read.followupQuestion);
    TakeMember(*meta, "summary", read.summary);
    TakeMember(*meta, "text", read.text);
    read.others = std::move(*meta);
    return read;
}

}  // namespace agents
