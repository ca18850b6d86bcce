#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <vector>

#include "base/json/json.h"

// What people, programs and language models say to each other, in one form for all providers.
namespace ai {

// A model asks for one of the functions that it was offered.
struct FunctionCall {
    std::string id;  // by which the answer names the call
    std::string name;
    json::Object args;
    // The arguments as the model has written them, where its provider takes them back as a text; "": as `args` give
    // them. A provider only reads a conversation from its cache as far as it is the same, byte for byte.
    std::string written = {};
    // Why these can't be read; then there are no `args`. "": they can.
    std::string unreadable = {};

    static constexpr json::KeyName kJsonNames[] = {{"args", "arguments"}};
};
BOOST_DESCRIBE_STRUCT(FunctionCall, (), (id, name, args))

// A reply's reasoning as its provider sent it. Thinking models refuse the answers to their calls unless it goes back
// unchanged, and only the model that made it can read it.
struct Reasoning {
    std::string provider;
    std::string model;
    json::Value parts;
};

struct Message {
    std::string role;  // "system", "user", "assistant" or "tool"
    std::string content;
    std::vector<std::string> images;                       // data URLs or addresses
    std::vector<FunctionCall> toolCalls;                   // of an "assistant"
    std::string toolCallId;                                // of a "tool": the call that this answers
    std::string name;                                      // of a "tool"
    std::shared_ptr<const Reasoning> reasoning = nullptr;  // of an "assistant"; lives only as long as its conversation
    bool isSummary = false;                                // stands for what was said before

    static constexpr json::Keys kJsonKeys = json::Keys::Snake;
    static constexpr std::string_view kJsonOptional[] = {"images", "toolCalls", "toolCallId", "name"};
};
BOOST_DESCRIBE_STRUCT(Message, (), (role, content, images, toolCalls, toolCallId, name))

// A function that a model may call.
struct ToolSchema {
    std::string name;
    std::string description;
    json::Object parameters;  // a JSON schema of the type "object"
};

struct StreamUsage {
    std::int64_t promptTokens = 0;      // with the cached ones
    std::int64_t completionTokens = 0;  // with those of the reasoning
    std::int64_t totalTokens = 0;
    std::int64_t cachedTokens = 0;
    std::string finishReason;

    static constexpr json::Keys kJsonKeys = json::Keys::Snake;
};
BOOST_DESCRIBE_STRUCT(StreamUsage, (), (promptTokens, completionTokens, totalTokens, cachedTokens, finishReason))

}  // namespace ai
