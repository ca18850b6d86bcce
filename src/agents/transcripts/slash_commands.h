#pragma once

#include <string>
#include <string_view>

namespace agents {

// A message that begins with such a word is an instruction to the chat itself, and not to the model.
enum class SlashCommand { None, Compact };

struct SplitMessage {
    SlashCommand command = SlashCommand::None;
    std::string_view rest;  // what the model is told; without a command the whole message
};
SplitMessage SplitReservedSlashCommand(std::string_view message);

}  // namespace agents
