#pragma once

#include <chrono>
#include <functional>
#include <memory>
#include <optional>
#include <stop_token>
#include <string>
#include <string_view>
#include <vector>

#include "ai/models/message.h"

namespace ai {

// One turn of a conversation with a language model.
struct Request {
    std::string project;   // whose model settings apply
    std::string provider;  // "openai", "anthropic", ...
    // "auto" or empty: the vision model when a message has images, else the fast one if asked for, else the default.
    std::string model = "auto";
    std::string apiKey;
    std::vector<Message> messages;
    std::vector<ToolSchema> tools = {};
    double temperature = 0;  // not sent unless above 0
    bool thinking = false;
    bool fast = false;
    // Called with each piece as it arrives, on the caller's thread. An exception ends the request and reaches the
    // caller.
    std::function<void(std::string_view)> onText = {};
    std::function<void(std::string_view)> onReasoning = {};
    std::optional<std::chrono::steady_clock::time_point> deadline = {};
    std::stop_token stop = {};
};

struct Completion {
    std::string text;
    std::vector<FunctionCall> toolCalls;
    std::optional<StreamUsage> usage;  // some providers report none
    std::string stopReason;            // "stop", "tool_calls" or "length"
    std::shared_ptr<const Reasoning> reasoning;

    // As the next request hands it back to the model.
    Message AsMessage() const { return {"assistant", text, {}, toolCalls, {}, {}, reasoning}; }
};

}  // namespace ai
