#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "ai/models/message.h"

namespace agents {

// What a stored message holds beside its text, as one JSON object.
struct MessageMeta {
    // The status of an answer that is still being written, or whose server has died.
    static constexpr std::string_view kDraft = "draft";
    // The status of an answer that ends where the model had no room for more.
    static constexpr std::string_view kCutOff = "cut_off";
    // The status of an answer by a model that hasn't read all of the conversation.
    static constexpr std::string_view kLeftOut = "left_out";

    std::vector<std::string> thinking;  // the reasoning of the model's calls that the message covers
    json::Value images;                 // a list; of a user's message: what came with it
    json::Object usage;                 // of the whole run
    json::Object total;                 // the same with its sub-agents, if it had any
    std::string toolCallId;             // of a "tool": the call that it answers
    std::string name;                   // of a "tool"
    std::string status;      // of a "tool": "running" or "done"; of a note: how a run was stopped; or one of these
    bool hasFailed = false;  // of a "tool"
    std::optional<std::int64_t> cost;  // of a "tool": seconds
    json::Array children;              // what a sub-agent has done as this tool
    std::vector<ai::FunctionCall> toolCalls;
    json::Object followupQuestion;  // one with options
    std::string summary;            // of all that was said up to this message, so that a run can begin behind it
    json::Object text;              // json::PageText, which pages show in the place of the content
    json::Object failure;           // json::PageText: why the run has ended here
    json::Object others;            // what another version of the program has written

    // Without what is empty.
    std::string Text() const;
    // A text that is no such object has nothing in it.
    static MessageMeta Read(std::string_view text);
};

}  // namespace agents
