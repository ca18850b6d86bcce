/*
 * Asks somebody in Telegram to approve or reject something, and turns the press of a button into a
 * stored vote. SendTelegramApproval writes the vote's id and the choice into both buttons; Press
 * reads them back, checks who pressed at which bot, and then submits the vote, shows it again or
 * tells why it no longer counts. The database is written before Press returns, while what people
 * see goes through the AnswerQueue. Those tasks hold copies of the bot and the button, since the
 * originals may be gone when they run.
 */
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
#include "base/time_zones.h"
#include "chat/bots/answer_queue.h"
#include "chat/bots/bots.h"
#include "chat/bots/long_texts.h"
#include "chat/messages/message_log.h"
#include "chat/telegram/telegram_registration.h"
#include "chat/telegram/update.h"
#include "config/catalogues.h"
#include "config/links.h"
#include "workspace/approvals/approvals.h"

namespace chat {
namespace {

using namespace workspace::approval_status;
using workspace::Approval;
using workspace::ApprovalOperation;

// Messages already sent carry this prefix, so another one would make their buttons unknown. With 9
// bytes here, up to 19 digits and "#yes", the data takes at most 32 of the 64 bytes that Telegram
// allows.
constexpr std::string_view kPrefix = "quenrift#";
// In characters; Telegram refuses a longer answer to a pressed button.
constexpr std::size_t kMaxAnswer = 200;
constexpr std::size_t kMaxLabel = 100;
constexpr std::string_view kOmission = " …";

// What a button stands for: "quenrift#7#yes".
struct Choice {
    std::int64_t operation = 0;
    std::int64_t status = 0;
};
// Number and word have to fill the data exactly. Of "7#yes", from_chars reads 7 and leaves "#yes";
// "7x#yes" leaves "x#yes" and is refused, as is a number too large for 64 bits.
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

// Each value in at most so many bytes.
std::string TextOf(const QuestionParts& question, std::size_t max_value, bool as_html) {
    std::string text;
    for (const auto& [part, is_value] : question) {
        // Shortened before it is escaped, since a cut afterwards could split an entity such as
        // "&amp;". An escaped value may thus be longer than `max_value`. The author's own parts
        // are neither cut nor escaped here.
        const std::string shown = is_value ? Truncated(part, max_value, kOmission) : part;
        text += is_value && as_html ? EscapeHtml(shown) : shown;
    }
    return text;
}

// Long values are shortened first, so what the author has put behind them stays in sight. `rest` says where all is.
std::string TextWithin(std::size_t room, const QuestionParts& question, const std::string& rest, bool as_html) {
    constexpr std::size_t kShortestValue = 100;
    std::string text = TextOf(question, std::string::npos, as_html);
    if (text.size() <= room) return text;
    // `rest` is added only to a shortened text, so only now does it cost room. It has to be
    // shorter than `room`, as the sizes are unsigned.
    room -= rest.size();
    // The limit shrinks by a quarter until the text fits: from 3000 to 2250, 1687, 1265 and so on,
    // but no further once it is at 100 or below. Short values stay whole all the while.
    for (std::size_t longest = room; text.size() > room && longest > kShortestValue; longest = longest * 3 / 4)
        text = TextOf(question, longest, as_html);
    // If the author's own words are too long, shorter values don't help, and the end of the whole
    // text is cut.
    return Truncated(std::move(text), room, kOmission) + rest;
}

}  // namespace

void ApprovalButtons::SendTelegramApproval(const Bot& bot, const Approval& approval, const ApprovalOperation& vote,
                                           const QuestionParts& question, std::stop_token stop) {
    const std::string rest =
        "\n\n" + Text(vote.user, "approval_goes_on", config::PublicLink(services_.settings, "/#/approval_list"));
    // Kept apart from the question, so the deadline stays in sight however much of the question is
    // cut. Without a deadline it stays empty.
    std::string end;
    if (approval.expireAt > 0) {
        const base::Time until{std::chrono::seconds(approval.expireAt)};
        end = "\n\n" + Text(vote.user, "approval_until", base::TextWithZone(until));
    }
    // There is room for a button's words below it.
    const std::size_t room = kMaxText - 4 * kMaxLabel - 2 - end.size();
    // Besides the deadline, `room` leaves 402 bytes free: ShowVote later adds an empty line and a
    // label, whose 100 characters may take four bytes each.
    const auto text = [&](bool as_html) { return TextWithin(room, question, rest, as_html) + end; };
    const auto button = [&](std::int64_t status, std::string_view word) {
        // The label may be in any language or the author's words. What comes back is the fixed
        // word in `callback_data`.
        return json::Object{{"text", LabelOf(vote, status)},
                            {"callback_data", fmt::format("{}{}#{}", kPrefix, vote.id, word)}};
    };
    const json::Array row{button(kApproved, "yes"), button(kRejected, "no")};
    // The last argument is the same text with its values unescaped, because without a parse mode
    // people would see the entities themselves.
    client_.CallWithMarkup(TokenOf(bot), "sendMessage",
                           {{"chat_id", vote.telegramId},
                            {"text", text(true)},
                            {"parse_mode", "HTML"},
                            {"reply_markup", json::Object{{"inline_keyboard", json::Array{row}}}}},
                           std::move(stop), text(false));
}

bool ApprovalButtons::Press(const Bot& bot, const json::Object& update) {
    const PressedButton button = PressedButton::Read(update);
    const std::optional<Choice> choice = ReadChoice(button.data);
    // Only foreign data gives false, which lets the caller try other kinds of buttons. Everything
    // below ends in true, also a refusal.
    if (!choice) return false;
    const auto vote = services_.approvals.GetApprovalOperationById(choice->operation);
    const auto user = vote ? services_.users.GetUserFor(vote->project, vote->user) : std::nullopt;
    if (!vote) {
        // No voter is known here, so the empty name picks the built-in administrator's language.
        Answer(bot, button, Text("", "approval_mail.gone"));
    } else if (!user || user->telegramId != std::to_string(button.sender) || !IsOfProject(bot, vote->project)) {
        // Permission comes before the vote's state, so a stranger learns nothing of how it stands.
        base::log::Info("[telegram] {} may not vote for {}", button.sender, vote->user);
        Answer(bot, button, Text("", "notice_no_permission"));
    } else if (services_.log.WasHandled(bot.id, button.updateId)) {
        // The first delivery has already changed the status. Without this case, a repeated one
        // would end in Remind and tell the voter that he had voted before.
        ShowVote(bot, button, vote->id);
    } else if (vote->status == kNotNeeded) {
        Answer(bot, button, Text(vote->user, "approval_finished"));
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
        // The press is marked on the connection that SubmitApproval hands over, so that vote and
        // mark belong together. Marked separately, a crash in between could leave one without the
        // other.
        services_.approvals.SubmitApproval(vote.id, vote.user, choice, "", [&](storage::Connection& connection) {
            MessageLog::MarkHandled(connection, bot.id, button.updateId);
        });
    } catch (const storage::Unavailable&) {
        // Neither this nor a duplicate key may become an answer in the chat: TelegramBots::Press
        // passes the one on to its caller and takes the other for a second delivery.
        throw;
    } catch (const storage::DuplicateKey&) {
        throw;
    } catch (const base::Error& error) {
        // The voter reads why it failed, and the buttons stay, since ShowVote isn't reached.
        return Answer(bot, button, error.what());
    }
    Answer(bot, button, "OK");
    ShowVote(bot, button, vote.id);
}

// Under an old message, whose vote has been given or isn't wanted any more.
void ApprovalButtons::Remind(const Bot& bot, const PressedButton& button, const ApprovalOperation& vote) {
    // Press has dealt with pending and unneeded votes before, so the last case is left for those
    // that ran out of time.
    const std::string_view key = vote.status == kApproved    ? "approval_said_yes"
                                 : vote.status == kRejected  ? "approval_said_no"
                                 : vote.status == kCancelled ? "approval_canceled"
                                                             : "approval_timeout";
    std::string text =
        services_.catalogues.Text(services_.languages.GetLanguage(vote.user), key, base::TextWithZone(vote.updateAt));
    // Marked before anything is sent, so a repeated delivery doesn't bring a second reminder.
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
        // Read anew when the task runs, so the message shows the vote as it is by then. Anything
        // but a yes or no leaves the buttons alone.
        const auto vote = services_.approvals.GetApprovalOperationById(operation);
        if (!vote || (vote->status != kApproved && vote->status != kRejected)) return;
        // The press may come without the text of its message; then the vote's name stands in.
        const std::string& question = button.text.empty() ? vote->name : button.text;
        // The text goes out plain, with its formatting in `entities`, which count positions from
        // the start. The label must therefore come behind the question. The empty keyboard removes
        // the buttons.
        client_.Call(TokenOf(bot), "editMessageText",
                     {{"chat_id", button.chat},
                      {"message_id", button.message},
                      {"text", fmt::format("{}\n\n{}", question, LabelOf(*vote, vote->status))},
                      {"entities", button.marks},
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

std::string ApprovalButtons::Text(const std::string& user, std::string_view key, std::string_view value) const {
    const std::string known = user.empty() ? std::string(accounts::kBuiltInAdministrator) : user;
    return services_.catalogues.Text(services_.languages.GetLanguage(known), key, value);
}

std::string ApprovalButtons::LabelOf(const ApprovalOperation& vote, std::int64_t choice) const {
    const std::string& own = choice == kApproved ? vote.yesLabel : vote.noLabel;
    // Cut to the length for which SendTelegramApproval has left room.
    if (!own.empty()) return std::string(base::FirstCharacters(own, kMaxLabel));
    return Text(vote.user, choice == kApproved ? "approvals.approve" : "approvals.reject");
}

}  // namespace chat
