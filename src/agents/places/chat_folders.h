#pragma once

#include <filesystem>
#include <optional>
#include <string>
#include <string_view>

// In a project's folder: what people have sent to its bots, with the folders in which agents work for each of them
// ("work/<workflow>/<node>"). Beside these lie the folders of runs that no chat has started (workspace::RunFiles), and
// people may have some of their own.
namespace agents {

inline constexpr const char* kChats = "chats";

// Of the person who writes on that platform, as ConversationKey names both; so within the project's folder. A run in
// which somebody unknown may be talking stands for the person, on no platform, and has a folder of its own.
std::filesystem::path ChatFolder(const std::string& platform, const std::string& person);
// Whether `ChatFolder` gives folders such a name.
bool IsChatFolder(std::string_view name);
// The run that stands for the person. Nothing for other folders.
std::optional<std::string> RunOfChatFolder(std::string_view name);

}  // namespace agents
