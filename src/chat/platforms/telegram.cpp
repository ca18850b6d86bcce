#include "chat/platforms/telegram.h"

#include <fmt/format.h>

#include "base/values.h"
#include "chat/platforms/post.h"

namespace chat {

void Telegram::SendMarkdown(const std::string& bot_token, const std::string& chat_id, const std::string& text,
                            std::stop_token stop) {
    const auto send = [&](const json::Object& body) {
        Post(client_, fmt::format("{}/bot{}/sendMessage", api_, base::Trim(bot_token)), body,
             {.code = "error_code", .reason = "description"}, stop);
    };
    json::Object body{{"chat_id", base::Trim(chat_id)}, {"text", text}, {"parse_mode", "Markdown"}};
    try {
        send(body);
    } catch (const Refusal& refusal) {
        if (refusal.Status() != 400) throw;
        body.erase("parse_mode");
        send(body);
    }
}

}  // namespace chat
