#pragma once

#include <array>
#include <cstdint>
#include <string>

#include "storage/record.h"

namespace chat {

// Where the alerts of a project go, in the order in which they are tested.
enum class Channel { Wecom, Dingtalk, Feishu, Telegram };

inline constexpr std::array kChannels = {Channel::Wecom, Channel::Dingtalk, Channel::Feishu, Channel::Telegram};
inline constexpr std::array<std::string_view, kChannels.size()> kChannelNames = {"wecom", "dingtalk", "feishu",
                                                                                 "telegram"};
constexpr std::string_view NameOf(Channel channel) { return kChannelNames[static_cast<std::size_t>(channel)]; }

// What people set. A switch is on when it is 1.
struct AlertOptions {
    std::int64_t wecomEnabled = 0;
    std::string wecomWebhook;
    std::int64_t dingtalkEnabled = 0;
    std::string dingtalkWebhook;
    std::string dingtalkSecret;
    std::int64_t feishuEnabled = 0;
    std::string feishuWebhook;
    std::int64_t telegramEnabled = 0;
    std::string telegramBotToken;
    std::string telegramChatId;
    std::int64_t eventExecutionError = 1;
    std::int64_t eventWorkflowDisabled = 0;  // nothing raises this event yet

    static constexpr json::Keys kJsonKeys = json::Keys::Snake;

    // Whether the channel is on and has all that it needs.
    bool Uses(Channel channel) const;
};
BOOST_DESCRIBE_STRUCT(AlertOptions, (),
                      (wecomEnabled, wecomWebhook, dingtalkEnabled, dingtalkWebhook, dingtalkSecret, feishuEnabled,
                       feishuWebhook, telegramEnabled, telegramBotToken, telegramChatId, eventExecutionError,
                       eventWorkflowDisabled))

// The row of a project. It lies beside the project's runs, whose end reads it, and holds the two secrets encrypted.
struct AlertSetting : AlertOptions {
    std::int64_t id = 0;
    std::string project;
    base::Time createAt;
    base::Time updateAt;

    static storage::Layout Table();
    // What each save writes anew.
    static constexpr std::string_view kChanging[] = {"wecomEnabled",    "wecomWebhook",        "dingtalkEnabled",
                                                     "dingtalkWebhook", "dingtalkSecret",      "feishuEnabled",
                                                     "feishuWebhook",   "telegramEnabled",     "telegramBotToken",
                                                     "telegramChatId",  "eventExecutionError", "eventWorkflowDisabled"};
};
BOOST_DESCRIBE_STRUCT(AlertSetting, (AlertOptions), (id, project, createAt, updateAt))

}  // namespace chat
