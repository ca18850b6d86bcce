/*
 * Derives the names by which bots, conversations and their folders are told apart, and chooses the
 * notice for what can't be taken of a message. The folders build on the other names, so a change
 * to one of these moves what is already kept.
 */
#include "chat/bots/bot.h"

#include <algorithm>

#include "agents/places/chat_folders.h"
#include "base/crypto/crypto.h"

namespace chat {

std::string BotIdOf(const std::string& account, const std::string& secret) {
    return account + "#" + base::Sha256(secret).substr(0, 16);
}

std::string_view UnreadIn(std::string_view kind) {
    if (kind == "text" || kind == "event") return "";
    if (kind == "voice") return "notice_voice_unheard";
    constexpr std::string_view kFiles[] = {"image", "video", "shortvideo", "file"};
    return std::ranges::find(kFiles, kind) == std::end(kFiles) ? "notice_kind_unread" : "notice_files_unread";
}

// Sender "ann" in group "g7" gives "ann@g7", and in private just "ann".
std::string ConversationOf(const ChatMessage& message) {
    return message.chat.isGroup ? message.sender + "@" + message.chat.id : message.sender;
}

std::string PlaceBehind(std::string_view platform, const Bot& bot) {
    return std::string(platform) + "#" + base::Sha256(bot.id).substr(0, 12);
}

std::vector<std::filesystem::path> ChatFoldersOf(std::string_view platform, const ChatMessage& message) {
    const std::string person = ConversationOf(message);
    return {agents::ChatFolder(std::string(platform), person),
            agents::ChatFolder(PlaceBehind(platform, message.chat.bot), person)};
}

}  // namespace chat
