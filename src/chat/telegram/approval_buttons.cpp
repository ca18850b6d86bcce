#include "chat/telegram/approval_buttons.h"

#include <fmt/format.h>

#include <algorithm>
#include <charconv>
#include <optional>
#include <vector>

#include "accounts/languages.h"
#include "accounts/users.h"
#include "base/log/log.h"
#include "base/text/utf8.h"
#include "chat/bots/answer_queue.h"
#include "chat/bots/bots.h"
#include "chat/bots/long_texts.h"
#include "chat/messages/message_log.h"
#include "chat/telegram/telegram_registration.h"
#include "chat/telegram/update.h"
#include "config/catalogues.h"
#include "workspace/approvals/approvals.h"

namespace chat {
namespace {

using namespace workspace::approval_status;
using workspace::Approval;
using workspace::ApprovalOperation;

constexpr std::string_view kPrefix = "quenrift#";
constexpr std::size_t kMaxAnswer = 200;
constexpr std::size_t kMaxLabel = 100;

// What a button stands for: "quenrift#7#yes".
struct Choice {
    std::int64_t operation = 0;
    std::int64_t status = 0;
};
std::optional<Choice> ReadChoice(std::string_view data) {
    if (!data.starts_with(kPrefix)) return std::nullopt;
    data.remove_prefix(kPrefix.size());
    Choice choice;
    const auto [end, error] = std::from_chars(data.data(), data.data() + data.size(), choice.operation);
    const std::string_view word(end, data.data() + data.size());
    if (error != std::errc() || (word != "#yes" && word != "#no")) return std::nullopt;
    choice.status = word == "#yes" ? kApproved : kRejected;
    return choice;
}

// Its author may use Telegram's HTML. There is room for a button's words below it.
std::string TextOf(const Approval& approval) {
    return Truncated(approval.name + "\n\n" + approval.content, kMaxText - 4 * kMaxLabel - 2);
}

}  // namespace

void ApprovalButtons::SendTelegramApproval(const Bot& bot, const Approval& approval, const ApprovalOperation& vote,
                                           std::stop_token stop) {
    const auto button = [&](std::int64_t status, std::string_view word) {
        return json::Object{{"text", LabelOf(vote, status)},
                            {"callback_data", fmt::format("{}{}#{}", kPrefix, vote.id, word)}};
    };
    const json::Array row{button(kApproved, "yes"), button(kRejected, "no")};
    client_.CallWithMarkup(TokenOf(bot), "sendMessage",
                           {{"chat_id", vote.telegramId},
                            {"text", TextOf(approval)},
                            {"parse_mode", "HTML"},
                            {"reply_markup", json::Object{{"inline_keyboard", json::Array{row}}}}},
                           std::move(stop));
}

bool ApprovalButtons::Press(const Bot& bot, const json::Object& update) {
    const PressedButton button = PressedButton::Read(update);
    const std::optional<Choice> choice = ReadChoice(button.data);
    if (!choice) return false;
    const auto vote = services_.approvals.GetApprovalOperationById(choice->operation);
    const auto user = vote ? services_.users.GetUserFor(vote->project, vote->user) : std::nullopt;
    if (!vote) {
        // The others have decided without it.
        Answer(bot, button, Text("", "approval_finished"));
    } else if (!user || user->telegramId != std::to_string(button.sender) || !IsOfProject(bot, vote->project)) {
        base::log::Info("[telegram] {} may not vote for {}", button.sender, vote->user);
        Answer(bot, button, Text("", "notice_no_permission"));
    } else if (services_.log.WasHandled(bot.id, button.updateId)) {
        ShowVote(bot, button, vote->id);
    } else if (vote->status != kPending) {
        Remind(bot, button, *vote);
    } else {
        Submit(bot, button, *vote, choice->status);
    }
    return true;
}

// Any bot can show a button that carries a vote of another project, under whatever words.
bool ApprovalButtons::IsOfProject(const Bot& bot, const std::string& project) const {
    const std::vector<Bot> own = services_.bots.OfProject(*services_.bots.OfCredential("telegram"), project);
    return std::ranges::find(own, bot.id, &Bot::id) != own.end();
}

void ApprovalButtons::Submit(const Bot& bot, const PressedButton& button, const ApprovalOperation& vote,
                             std::int64_t choice) {
    try {
        services_.approvals.SubmitApproval(vote.id, vote.user, choice, "", [&](storage::Connection& connection) {
            MessageLog::MarkHandled(connection, bot.id, button.updateId);
        });
    } catch (const storage::Unavailable&) {
        throw;
    } catch (const storage::DuplicateKey&) {
        throw;
    } catch (const base::Error& error) {
        return Answer(bot, button, error.what());
    }
    Answer(bot, button, "OK");
    ShowVote(bot, button, vote.id);
}

// Under an old message, whose vote has been given or isn't wanted any more.
void ApprovalButtons::Remind(const Bot& bot, const PressedButton& button, const ApprovalOperation& vote) {
    const std::string_view key = vote.status == kApproved    ? "approval_said_yes"
                                 : vote.status == kRejected  ? "approval_said_no"
                                 : vote.status == kCancelled ? "approval_canceled"
                                                             : "approval_timeout";
    std::string text =
        services_.catalogues.Text(services_.languages.GetLanguage(vote.user), key, base::SecondsText(vote.updateAt));
    services_.log.MarkHandled(bot.id, button.updateId);
    Answer(bot, button, "OK");
    services_.answers.Answer(bot, "answer a pressed button", [this, bot, button, text = std::move(text)] {
        client_.Call(TokenOf(bot), "sendMessage",
                     {{"chat_id", button.chat},
                      {"text", text},
                      {"reply_to_message_id", button.message},
                      {"allow_sending_without_reply", true}});
    });
}

// Puts the vote in the place of the buttons.
void ApprovalButtons::ShowVote(const Bot& bot, const PressedButton& button, std::int64_t operation) {
    services_.answers.Answer(bot, "show a vote", [this, bot, button, operation] {
        const auto vote = services_.approvals.GetApprovalOperationById(operation);
        if (!vote || (vote->status != kApproved && vote->status != kRejected)) return;
        const Approval approval = services_.approvals.GetApprovalOf(*vote);
        client_.CallWithMarkup(
            TokenOf(bot), "editMessageText",
            {{"chat_id", button.chat},
             {"message_id", button.message},
             {"text", fmt::format("{}\n\n{}", TextOf(approval), EscapeHtml(LabelOf(*vote, vote->status)))},
             {"parse_mode", "HTML"},
             {"reply_markup", json::Object{{"inline_keyboard", json::Array()}}}});
    });
}

// Until then, the button looks busy.
void ApprovalButtons::Answer(const Bot& bot, const PressedButton& button, std::string text) {
    services_.answers.Answer(
        bot, "answer a pressed button", [this, bot, query = button.queryId, text = std::move(text)] {
            client_.Call(TokenOf(bot), "answerCallbackQuery",
                         {{"callback_query_id", query}, {"text", base::FirstCharacters(text, kMaxAnswer)}});
        });
}

std::string ApprovalButtons::Text(const std::string& user, std::string_view key) const {
    const std::string known = user.empty() ? std::string(accounts::kBuiltInAdministrator) : user;
    return std::string(services_.catalogues.Text(services_.languages.GetLanguage(known), key));
}

std::string ApprovalButtons::LabelOf(const ApprovalOperation& vote, std::int64_t choice) const {
    const std::string& own = choice == kApproved ? vote.yesLabel : vote.noLabel;
    if (!own.empty()) return std::string(base::FirstCharacters(own, kMaxLabel));
    return Text(vote.user, choice == kApproved ? "approvals.approve" : "approvals.reject");
}

}  // namespace chat
