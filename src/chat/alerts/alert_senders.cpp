#include "chat/alerts/alert_senders.h"

#include <fmt/format.h>

#include "base/text/values.h"
#include "chat/platforms/post.h"

namespace chat {
namespace {

constexpr std::array<std::string_view, kChannels.size()> kSenders = {"sendWecomAlert", "sendDingtalkAlert",
                                                                     "sendFeishuAlert", "sendTelegramAlert"};

}  // namespace

void AlertSenders::Send(Channel channel, const AlertOptions& options, const std::string& title,
                        const std::string& content, std::stop_token stop) {
    const std::string_view sender = kSenders[static_cast<std::size_t>(channel)];
    try {
        switch (channel) {
            case Channel::Wecom:
                return wecom_.SendToGroup(options.wecomWebhook, fmt::format("### {}\n> {}", title, content), stop);
            case Channel::Dingtalk:
                return dingtalk_.SendToGroup(options.dingtalkWebhook, options.dingtalkSecret, title,
                                             fmt::format("### {}\n\n{}", title, content), stop);
            case Channel::Feishu: return feishu_.SendToGroup(options.feishuWebhook, title, content, stop);
            case Channel::Telegram:
                return telegram_.SendMarkdown(options.telegramBotToken, options.telegramChatId,
                                              fmt::format("*{}*\n{}", title, content), stop);
        }
    } catch (const Refusal& refusal) {
        if (refusal.Status() < 300) base::ThrowInternal(fmt::format("{} error: {}", sender, refusal.what()));
        const std::string message = fmt::format("{} status: {} {}", sender, refusal.Status(), refusal.Reason());
        base::ThrowInternal(std::string(base::Trim(message)));
    } catch (const base::Error& error) {
        base::ThrowInternal(fmt::format("{} error: {}", sender, error.what()));
    }
}

json::Object AlertSenders::TestAlertWithParams(const std::string& title, const std::string& content,
                                               const AlertOptions& options, std::stop_token stop) {
    json::Object results;
    for (const Channel channel : kChannels) {
        if (!options.Uses(channel)) continue;
        try {
            Send(channel, options, title, content, stop);
            results[NameOf(channel)] = "success";
        } catch (const base::Error& error) {
            results[NameOf(channel)] = fmt::format("failed: {}", error.what());
        }
    }
    if (results.empty()) results["info"] = "no enabled alert channel configured";
    return results;
}

}  // namespace chat
