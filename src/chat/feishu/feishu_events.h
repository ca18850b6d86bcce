#pragma once

#include <functional>
#include <stop_token>

#include "chat/feishu/feishu_apps.h"

namespace chat {

// Hands `handle` what Feishu tells an app: messages to its bot, clicks on the bot's menu and more. An event is
// acknowledged when `handle` returns; Feishu repeats one for which it throws. Ends only by an Error: when the
// connection is lost or `stop` requested.
void ReceiveEvents(FeishuApps& apps, const FeishuApps::App& app, const std::stop_token& stop,
                   const std::function<void(json::Object)>& handle);

}  // namespace chat
