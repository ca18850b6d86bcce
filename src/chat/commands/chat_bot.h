#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "storage/record.h"

namespace chat {

// A typed parameter of a command, which people give as a flag: "/order -n 2".
struct ChatBotParameter {
    std::string type;    // "String", "Integer", "Float" or "Boolean"
    std::string short_;  // its name, without the dash
    std::string description;
    std::string defaultValue;

    static constexpr json::Keys kJsonKeys = json::Keys::Snake;
};
BOOST_DESCRIBE_STRUCT(ChatBotParameter, (), (type, short_, description, defaultValue))

// A word that starts a workflow when somebody writes it to a bot; or an account of WeCom's customer service, whose
// messages do so.
struct ChatBot {
    std::int64_t id = 0;
    std::string project;
    std::int64_t workflowId = -1;
    std::string bot;    // `Platform::key`
    std::string botId;  // `Bot::id`
    std::string name;   // the workflow's, or that of the account
    std::string avatar;
    std::string description;
    std::string msgType;       // "text"; of an account the kinds of messages that it takes, as a JSON list
    std::string targets;       // who may use it at Telegram, as a JSON list of user names
    std::string keywordMatch;  // "exact" or "fuzzy"
    std::string keyword;       // kAnyText: whatever is written
    std::string parameters;    // a JSON list of ChatBotParameter
    std::string link;          // by which customers reach the account
    std::int64_t credId = -1;
    bool isDefaultCred = false;  // the workflow names no credential and so follows the project's default
    bool enabled = false;
    base::Time createAt;
    base::Time updateAt;

    static storage::Layout Table();
};
BOOST_DESCRIBE_STRUCT(ChatBot, (),
                      (id, project, workflowId, bot, botId, name, avatar, description, msgType, targets, keywordMatch,
                       keyword, parameters, link, credId, isDefaultCred, enabled, createAt, updateAt))

inline constexpr std::string_view kAnyText = "/";

// None for a text that can't be read.
std::vector<ChatBotParameter> ParametersOf(const ChatBot& command);

}  // namespace chat
