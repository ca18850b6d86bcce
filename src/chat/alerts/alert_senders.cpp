/*
 * Sends an alert to one channel in the form that its platform takes, or tries all channels in use
 * and reports how each went. Send lets errors through, and TestAlertWithParams turns them into
 * text, so one failing channel doesn't keep the others from being tried.
 */
#include "chat/alerts/alert_senders.h"

#include <fmt/format.h>

#include <cctype>

#include "base/text/values.h"
#include "chat/platforms/post.h"

namespace chat {
namespace {

// "sendWecomAlert", as callers read what has failed.
std::string SenderOf(Channel channel) {
    std::string name(NameOf(channel));
    name.front() = static_cast<char>(std::toupper(name.front()));
    return fmt::format("send{}Alert", name);
}

}  // namespace

void AlertSenders::Send(Channel channel, const AlertOptions& options, const std::string& title,
                        const std::string& content, std::stop_token stop) {
    // Title and content are joined with each platform's own markup; Feishu gets them apart and
    // unformatted.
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
            // Null for errors other than a platform's refusal; these are reported by their own
            // message.
            const auto* const refusal = dynamic_cast<const Refusal*>(&error);
            const bool has_status = refusal && refusal->Status() >= 300;
            const std::string status =
                has_status ? fmt::format("status: {} {}", refusal->Status(), refusal->Reason()) : "";
            // Trimming removes the space that an empty reason leaves at the end.
            const std::string why(has_status ? base::Trim(status) : error.what());
            // A refusal reads "failed: sendWecomAlert status: 404 Not Found", another error
            // "failed: sendWecomAlert error: " and its message.
            results[NameOf(channel)] =
                fmt::format("failed: {}{} {}", SenderOf(channel), has_status ? "" : " error:", why);
            reasons[NameOf(channel)] = why;  // people read only this
        }
    }
    // Success and failure both leave an entry, so an empty result means that no channel is in use.
    // This has to be asked before the reasons are added.
    if (results.empty()) results["info"] = "no enabled alert channel configured";
    if (!reasons.empty()) results["reasons"] = std::move(reasons);
    return results;
}

}  // namespace chat
