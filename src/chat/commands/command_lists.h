#pragma once

#include <cstdint>
#include <map>
#include <optional>
#include <string>
#include <vector>

#include "accounts/page.h"
#include "chat/commands/chat_bot.h"
#include "storage/database.h"

namespace chat {

// The commands of a project, for those who look after its bots.
class CommandLists {
public:
    explicit CommandLists(storage::Databases& databases) : databases_(databases) {}

    struct Filter {
        std::string project;
        std::string bot;      // the platform; it doesn't count beside a keyword
        std::string keyword;  // a part of the name or the description
        std::int64_t limit = 0;
        std::int64_t offset = 0;
    };
    // The newest first.
    accounts::Page<ChatBot> GetChatbotList(const Filter& filter);
    // All, those that are switched on first.
    std::vector<ChatBot> ChatbotList(const std::string& project);
    std::optional<ChatBot> GetChatbot(const std::string& project, std::int64_t id);
    std::optional<ChatBot> GetLatestChatBot(const std::string& project);
    // Of this workflow of the project.
    std::optional<ChatBot> GetChatBotByWorkflowId(const std::string& project, std::int64_t workflow_id);
    // The words that start these workflows; kAnyText for any.
    std::map<std::int64_t, std::string> GetKeywords(const std::vector<std::int64_t>& workflow_ids);

private:
    storage::Databases& databases_;
};

}  // namespace chat
