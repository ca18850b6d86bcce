#pragma once

#include <chrono>
#include <functional>
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <set>
#include <stop_token>
#include <string>
#include <string_view>
#include <vector>

#include "ai/models/message.h"

namespace config {
struct CmdFlag;
}
namespace http {
class Client;
}

namespace ai {

class LLMSettings;
enum class Option;
struct Call;
struct Provider;

// One turn of a conversation with a language model.
struct Request {
    std::string project;         // whose model settings apply
    std::string provider;        // "openai", "anthropic", ...
    std::string serverUrl = {};  // in place of the provider's address, for a local server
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

    bool IsCutOff() const { return stopReason == "length"; }
    // As the next request hands it back to the model.
    Message AsMessage() const { return {"assistant", text, {}, toolCalls, {}, {}, reasoning}; }
};

// Talks with the language models of all providers. Thread-safe; each conversation blocks its caller.
class Completions {
public:
    Completions(http::Client& client, LLMSettings& settings, const config::CmdFlag& flag)
        : client_(client), settings_(settings), flag_(flag) {}

    // Throws ModelError when the answer isn't whole, and another Error when the request can't even be made.
    Completion Complete(const Request& request);

private:
    Completion Converse(Call call, const std::string& url);
    std::string AddressOf(const Request& request, const Provider& provider) const;

    http::Client& client_;
    LLMSettings& settings_;
    const config::CmdFlag& flag_;
    std::mutex mutex_;
    std::map<std::string, std::set<Option>> refused_;  // by address and model
};

}  // namespace ai
