#include "chat/alerts/alert_senders.h"

#include <fmt/format.h>

#include "base/reason.h"
#include "base/text/values.h"
#include "chat/platforms/post.h"

namespace chat {
namespace {

constexpr std::array<std::string_view, kChannels.size()> kSenders = {"sendWecomAlert", "sendDingtalkAlert",
                                                                     "sendFeishuAlert", "sendTelegramAlert"};

// People read only why.
[[noreturn]] void Fail(std::string_view sender, std::string_view kind, std::string_view why) {
    base::ThrowInternal(fmt::format("{} {}{}", sender, kind, why), base::Reason().Quoting(why));
}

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
        if (refusal.Status() < 300) Fail(sender, "error: ", refusal.what());
        const std::string status = fmt::format("status: {} {}", refusal.Status(), refusal.Reason());
        Fail(sender, "", base::Trim(status));
    } catch (const base::Error& error) {
        Fail(sender, "error: ", error.what());
    }
}

json::Object AlertSenders::TestAlertWithParams(const std::string& title, const std::string& content,
                                               const AlertOptions& options, std::stop_token stop) {
    json::Object results;
    json::Object reasons;
    for (const Channel channel : kChannels) {
        if (!options.Uses(channel)) continue;
        try {
            Send(channel, options, title, content, stop);
            results[NameOf(channel)] = "success";
        } catch (const base::Error& error) {
            results[NameOf(channel)] = fmt::format("failed: {}", error.what());
            reasons[NameOf(channel)] = base::WholeReasonOf(error).detail;
        }
    }
    if (results.empty()) results["info"] = "no enabled alert channel configured";
    if (!reasons.empty()) results["reasons"] = std::move(reasons);
    return results;
}

}  // namespace chat
