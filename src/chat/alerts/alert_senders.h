#pragma once

#include <stop_token>
#include <string>

#include "chat/alerts/alert_setting.h"
#include "chat/platforms/dingtalk.h"
#include "chat/platforms/feishu.h"
#include "chat/platforms/telegram.h"
#include "chat/platforms/wecom.h"

namespace chat {

// Writes alerts as each platform shows them best. Blocks until the platform has answered.
class AlertSenders {
public:
    AlertSenders(http::Client& client, const std::string& telegram_api)
        : wecom_(client), dingtalk_(client), feishu_(client), telegram_(client, telegram_api) {}

    // Throws Error when the platform hasn't taken it; `IsFinal` tells whether it may do so later.
    void Send(Channel channel, const AlertOptions& options, const std::string& title, const std::string& content,
              std::stop_token stop = {});

    // Sends over each channel in use. Says for each "success" or how it failed, by the channel's name.
    json::Object TestAlertWithParams(const std::string& title, const std::string& content, const AlertOptions& options,
                                     std::stop_token stop = {});

private:
    Wecom wecom_;
    Dingtalk dingtalk_;
    Feishu feishu_;
    Telegram telegram_;
};

}  // namespace chat
