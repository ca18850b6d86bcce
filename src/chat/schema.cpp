#include "chat/schema.h"

#include "chat/alerts/alert_setting.h"
#include "chat/alerts/pending_alert.h"

namespace chat {

storage::Layout AlertSetting::Table() {
    return {.table = "alert_setting",
            .lengths = {{"project", 255},
                        {"wecom_webhook", 1024},
                        {"dingtalk_webhook", 1024},
                        {"dingtalk_secret", 512},
                        {"feishu_webhook", 1024},
                        {"telegram_bot_token", 512},
                        {"telegram_chat_id", 256}},
            .indexes = {storage::Unique("alert_setting_uniq", {"project"})}};
}

storage::Layout PendingAlert::Table() {
    return {.table = "pending_alert",
            .lengths = {{"project", 255}, {"title", 1024}},
            .indexes = {{"pending_alert_line", {"project", "channel"}}}};
}

std::vector<storage::Table> Tables() { return {storage::TableOf<AlertSetting>(), storage::TableOf<PendingAlert>()}; }

}  // namespace chat
