#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <utility>

#include "storage/record.h"

namespace chat {

// Where the alerts of a project go, in the order in which they are tested. A new one comes last: rows hold its number.
enum class Channel { Wecom, Dingtalk, Feishu, Telegram };
inline constexpr Channel kChannels[] = {Channel::Wecom, Channel::Dingtalk, Channel::Feishu, Channel::Telegram};

constexpr std::string_view NameOf(Channel channel) {
    switch (channel) {
        case Channel::Wecom: return "wecom";
        case Channel::Dingtalk: return "dingtalk";
        case Channel::Feishu: return "feishu";
        case Channel::Telegram: return "telegram";
    }
    return {};
}

// What people set, with the type that its switches have.
template <class Switch>
struct AlertOptionsWith {
    Switch wecomEnabled{};
    std::string wecomWebhook;
    Switch dingtalkEnabled{};
    std::string dingtalkWebhook;
    std::string dingtalkSecret;
    Switch feishuEnabled{};
    std::string feishuWebhook;
    Switch telegramEnabled{};
    std::string telegramBotToken;
    std::string telegramChatId;
    Switch eventExecutionError{};
    Switch eventWorkflowDisabled{};  // nothing raises this event yet

    // Secrets are stored encrypted, and nobody is shown more than their ends.
    static constexpr std::string AlertOptionsWith::*kSecrets[] = {&AlertOptionsWith::dingtalkSecret,
                                                                  &AlertOptionsWith::telegramBotToken};
    // Whoever knows a webhook can write to its group, so readers don't see it.
    static constexpr std::pair<Channel, std::string AlertOptionsWith::*> kWebhooks[] = {
        {Channel::Wecom, &AlertOptionsWith::wecomWebhook},
        {Channel::Dingtalk, &AlertOptionsWith::dingtalkWebhook},
        {Channel::Feishu, &AlertOptionsWith::feishuWebhook}};

    static constexpr json::Keys kJsonKeys = json::Keys::Snake;
    BOOST_DESCRIBE_CLASS(AlertOptionsWith, (),
                         (wecomEnabled, wecomWebhook, dingtalkEnabled, dingtalkWebhook, dingtalkSecret, feishuEnabled,
                          feishuWebhook, telegramEnabled, telegramBotToken, telegramChatId, eventExecutionError,
                          eventWorkflowDisabled),
                         (), ())
};

// As people send them: a switch is on for `true` and for numbers above 0, and off for all else.
using SentAlertOptions = AlertOptionsWith<json::Value>;

// As they are stored: a switch is 1 or 0.
struct AlertOptions : AlertOptionsWith<std::int64_t> {
    // Whether the channel is on and has all that it needs.
    bool Uses(Channel channel) const;
};
BOOST_DESCRIBE_STRUCT(AlertOptions, (AlertOptionsWith<std::int64_t>), ())

// The row of a project. It lies beside the project's runs, whose end reads it, and holds the secrets encrypted.
struct AlertSetting : AlertOptions {
    std::int64_t id = 0;
    std::string project;
    base::Time createAt;
    base::Time updateAt;

    static storage::Layout Table();
    // What a save leaves as it is.
    static constexpr std::string_view kStaying[] = {"project"};
};
BOOST_DESCRIBE_STRUCT(AlertSetting, (AlertOptions), (id, project, createAt, updateAt))

}  // namespace chat
