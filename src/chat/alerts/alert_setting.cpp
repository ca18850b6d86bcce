/*
 * Tells whether a channel can be used: its switch must be exactly 1 and the fields without which
 * nothing can be sent must be filled, while Dingtalk's secret may be empty.
 */
#include "chat/alerts/alert_setting.h"

namespace chat {

bool AlertOptions::Uses(Channel channel) const {
    switch (channel) {
        case Channel::Wecom: return wecomEnabled == 1 && !wecomWebhook.empty();
        case Channel::Dingtalk: return dingtalkEnabled == 1 && !dingtalkWebhook.empty();
        case Channel::Feishu: return feishuEnabled == 1 && !feishuWebhook.empty();
        case Channel::Telegram: return telegramEnabled == 1 && !telegramBotToken.empty() && !telegramChatId.empty();
    }
    return false;
}

}  // namespace chat
