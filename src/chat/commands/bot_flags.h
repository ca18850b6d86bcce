#pragma once

#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "base/error.h"
#include "base/json/json.h"
#include "chat/commands/chat_bot.h"

namespace chat {

// What somebody has written behind a command and fits none of its parameters. The message is for the workflow's author.
class UnfitParameter final : public base::Error {
public:
    UnfitParameter(std::string written, std::string message)
        : Error(base::codes::kInvalidParams, std::move(message)), written_(std::move(written)) {}

    // As in "-n many".
    const std::string& Written() const { return written_; }

private:
    std::string written_;
};

// The value of a parameter that is given as text. Throws Error: "parse error" or "value out of range".
json::Value ReadParameter(std::string_view type, std::string_view text);

// What a parameter is when nobody gives it.
json::Value DefaultOf(const ChatBotParameter& parameter);

// The parameters of a command as somebody has given them: /order -n 2 --name green tea. The first word names the
// command. Any text may stand before the first flag and behind the last one, but none between them. Without parameters,
// or behind another word, there are none. Throws UnfitParameter.
json::Object GetParsedFlagFromCmdInput(std::string_view text, const ChatBot& command);

// Whether the sender needs to be told of the command's parameters: "/order -h" asks for them, and in
// "/order -v no -n 2" a word belongs to none.
bool NeedsHelp(std::string_view text, const ChatBot& command);

}  // namespace chat
