#pragma once

#include <cstdint>
#include <stop_token>
#include <string>
#include <string_view>
#include <vector>

#include "chat/bots/bot.h"
#include "chat/platforms/telegram.h"
#include "workspace/approvals/approval.h"

namespace accounts {
class Languages;
class Users;
}  // namespace accounts
namespace config {
class Catalogues;
struct CmdFlag;
}  // namespace config
namespace workspace {
class Approvals;
}

namespace chat {

class AnswerQueue;
class Bots;
class MessageLog;
struct PressedButton;

// A piece of a question: a value, or what the workflow's author has written, in which Telegram's HTML counts.
struct QuestionPart {
    std::string text;
    bool isValue = true;
};
using QuestionParts = std::vector<QuestionPart>;

// Asks people by a bot to approve something. They vote by the buttons under its message.
class ApprovalButtons {
public:
    struct Services {
        Bots& bots;
        workspace::Approvals& approvals;
        accounts::Users& users;
        accounts::Languages& languages;
        const config::Catalogues& catalogues;
        const config::CmdFlag& settings;
        MessageLog& log;
        AnswerQueue& answers;
    };
    ApprovalButtons(Telegram client, const Services& services) : client_(std::move(client)), services_(services) {}

    // Asks for a vote in the chat that it names. Throws Error when the message isn't delivered.
    void SendTelegramApproval(const Bot& bot, const workspace::Approval& approval,
                              const workspace::ApprovalOperation& vote, const QuestionParts& question,
                              std::stop_token stop);

    // Deals with a pressed button; false when it is none of these. By then the vote is stored, and a press that is
    // delivered again doesn't count twice. Throws Unavailable while the database is away.
    bool Press(const Bot& bot, const json::Object& update);

private:
    bool IsOfProject(const Bot& bot, const std::string& project) const;
    void Submit(const Bot& bot, const PressedButton& button, const workspace::ApprovalOperation& vote,
                std::int64_t choice);
    void Remind(const Bot& bot, const PressedButton& button, const workspace::ApprovalOperation& vote);
    void ShowVote(const Bot& bot, const PressedButton& button, std::int64_t operation);
    void Answer(const Bot& bot, const PressedButton& button, std::string text);
    std::string Text(const std::string& user, std::string_view key, std::string_view value = {}) const;
    std::string LabelOf(const workspace::ApprovalOperation& vote, std::int64_t choice) const;

    Telegram client_;
    const Services services_;
};

}  // namespace chat
