/*
 * Takes in the updates that Telegram posts to a bot's webhook. The body is checked to be an update
 * first, then handed to the bots along with the token from the path and the secret header.
 */
#include "api/chat/telegram.h"

#include "api/frame/routes.h"
#include "chat/telegram/telegram_bots.h"

namespace api {
namespace {

// A body that isn't JSON, isn't an object or lacks "update_id" ends in the same error, so the
// caller gets no hint which it was.
json::Value ReadUpdate(const std::string& body) {
    try {
        json::Value update = json::Parse(body);
        if (update.is_object() && update.get_object().contains("update_id")) return update;
    } catch (const base::Error&) {
        // It is refused like any other text.
    }
    throw base::Error(base::codes::kInvalidParams, "Invalid Token");
}

}  // namespace

void TelegramApi::Register(Routes& routes) {
    // Telegram forgets an update once it gets status 200.
    const RouteOptions options{Right::Public, {.session = SessionUse::Ignore, .failures = FailureStatus::Repeated}};
    routes.Post("/webhook/telegram/:token", options, [this](const http::Request& request) {
        // The token is whatever follows the last slash: "/webhook/telegram/12:ab" gives "12:ab".
        const std::string token = request.path.substr(request.path.rfind('/') + 1);
        const json::Value update = ReadUpdate(request.body);
        bots_.ReceiveCallback(token, request.headers.Get("X-Telegram-Bot-Api-Secret-Token"), update.get_object());
        return Ok();
    });
}

}  // namespace api
