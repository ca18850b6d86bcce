#include "chat/bots/bot.h"

#include "base/crypto/crypto.h"

namespace chat {

std::string BotIdOf(const std::string& account, const std::string& secret) {
    return account + "#" + base::Sha256(secret).substr(0, 16);
}

std::string ConversationOf(const Chat& chat, const std::string& person) {
    return chat.isGroup ? person + "@" + chat.id : person;
}

}  // namespace chat
