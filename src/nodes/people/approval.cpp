/*
 * Lets chosen people decide which branch a workflow follows. The first Run finds no stored
 * approval, so Ask prepares the record, the votes and the notices, which are written together with
 * the wait. Each later Run reads the approval again by its key, lets the bot ask whoever is left,
 * and then follows a branch or goes on waiting. The progress is kept in the storage and not in the
 * object, so a step can be repeated. Cancelled updates the record when the wait ends in another
 * way.
 */
#include <fmt/format.h>
#include <fmt/ranges.h>

#include <algorithm>
#include <set>

#include "accounts/accounts.h"
#include "accounts/languages.h"
#include "accounts/messages/messages.h"
#include "accounts/users.h"
#include "base/backoff.h"
#include "base/network/addresses.h"
#include "chat/bots/bots.h"
#include "chat/bundle.h"
#include "chat/platforms/post.h"
#include "chat/telegram/approval_buttons.h"
#include "chat/telegram/telegram_bots.h"
#include "config/catalogues.h"
#include "config/settings.h"
#include "engine/parameters/parameters.h"
#include "nodes/nodes.h"
#include "nodes/people/asked_by.h"
#include "nodes/people/disabled_owner.h"
#include "nodes/waiting_time.h"
#include "runs/bundle.h"
#include "runs/runs.h"
#include "workspace/absent_people.h"
#include "workspace/approvals/approval_rule.h"
#include "workspace/approvals/approvals.h"
#include "workspace/bundle.h"

namespace nodes {
namespace {

using workspace::Approvals;
using workspace::RespData;
using namespace workspace::approval_status;
using namespace std::chrono_literals;

// Before somebody whom the bot couldn't ask is asked again.
constexpr base::Backoff kBackoff(5s, 1min);

// Waits until people have approved or rejected something, or its time is over. Its first step stores whom it asks; a
// bot asks them in the next one.
class Approval final : public engine::BaseApp, engine::Waits {
public:
    Approval(const engine::NodeSetup& setup, const config::CmdFlag& flag, const config::Catalogues& catalogues,
             accounts::Accounts& accounts, workspace::Bundle& workspace, chat::Bundle& chat, runs::Runs& runs)
        : BaseApp(setup),
          attr_(Settings().Text("attr")),
          timeout_(WaitingTime(Settings(), "timeout")),
          flag_(flag),
          catalogues_(catalogues),
          accounts_(accounts),
          approvals_(workspace.approvals),
          absent_people_(workspace.absentPeople),
          chat_(chat),
          runs_(runs) {
        // Nobody could decide it.
        if (!workspace::NeedsAny(attr_) && !workspace::NeedsAll(attr_)) Refuse("attr should be Any or All");
    }

    engine::Outcome Run() override {
        // A missing record is what marks the first step.
        std::optional<RespData> asked = approvals_.GetApproval(Key());
        if (!asked) return Ask(Approvers());
        // Lives for this step only. It keeps the loop from trying the same person again at once,
        // while the next step starts with an empty set and tries everybody left. The approval is
        // read anew after each question, since votes may have come in.
        std::set<std::int64_t> unreached;
        while (AskNextByBot(*asked, unreached)) asked = approvals_.GetApproval(Key());
        const auto& [approval, votes] = *asked;
        if (approval.status == kApproved) return Follow("true", json::ToValue(*asked));
        if (approval.status == kRejected) return Follow("false", json::ToValue(*asked));
        // Takes every status that is not approved, rejected or pending, so not just a timeout.
        if (approval.status != kPending) return Follow("timeout_branch", json::ToValue(*asked));
        // The approval is still pending here, but its votes may already rule out a decision. Only
        // when the bot has failed to reach somebody is a time for the next attempt given.
        if (workspace::GetApprovalResult(approval.attr, votes) != kCancelled)
            return Wait(json::ToValue(*asked)).AgainAt(unreached.empty() ? base::Time() : NextAttempt(approval));
        // The first cancelled vote names the person. There has to be one, as the result of the
        // search is used without a check.
        RefuseApprover(std::ranges::find(votes, kCancelled, &workspace::ApprovalOperation::status)->user);
    }

    // Static, because it gets by with the key and the connection and needs no node.
    static void Cancelled(storage::Connection& connection, const runs::InstanceKey& key, runs::CancelReason reason) {
        if (reason == runs::CancelReason::TimedOut) Approvals::TimeOut(connection, key);
        else Approvals::UpdateApprovalStatus(connection, key, kCancelled);
    }

private:
    // Reports the person as absent before it throws. Run and Approvers count on it not returning.
    [[noreturn]] void RefuseApprover(const std::string& name) const {
        absent_people_.ReportFailure(Execution().Record(), {name},
                                     engine::Settings(App().parameters).AllTexts("members"));
        base::ThrowInvalid(fmt::format("\"{}\" has no account that could approve this", name),
                           base::Because("no_account").At("members").With("name", name));
    }

    // Each of the chosen people once. Who can't be asked is left out, unless all have to agree.
    std::vector<std::string> Approvers() const {
        const std::vector<std::string> chosen = Settings().AllTexts("members");
        if (chosen.empty()) base::ThrowInvalid("members should be set", base::Because("empty").At("members"));
        std::vector<std::string> users;
        std::string missing;
        for (const std::string& name : chosen) {
            const std::optional<accounts::User> user = FindApprover(name);
            if (!user) {
                missing = name;
                Error(fmt::format("\"{}\" has no account that could approve this", name));
            } else if (std::ranges::find(users, user->name) == users.end()) {
                // Compared by the name of the account and not by the entry in the setting, so two
                // entries that lead to the same account give one vote.
                users.push_back(user->name);
            }
        }
        // With members a and b, where b has no account, Any asks a alone, but All refuses because
        // of b. If nobody is left, `missing` is set, since at least one name was chosen.
        if (users.empty() || (!missing.empty() && workspace::NeedsAll(attr_))) RefuseApprover(missing);
        return users;
    }

    // Looked up in the project of the run, and again before the bot asks, because an account may
    // go in the meantime.
    std::optional<accounts::User> FindApprover(const std::string& name) const {
        return accounts_.users.GetUserToAsk(Execution().Record().project, name);
    }

    // Nothing when no bot is to ask.
    std::optional<chat::Bot> ChosenBot() const {
        const std::vector<std::string> channels = Settings().Texts("channel");
        if (std::ranges::find(channels, "Telegram") == channels.end()) return std::nullopt;
        const std::int64_t wanted = Settings().Integer("telegram_cred");
        // Ask calls this first, so a wrong credential fails the step before anything is stored.
        auto bot = chat_.bots.Find(chat_.telegram, Execution().Record().project, wanted);
        if (!bot)
            base::ThrowInvalid(fmt::format("invalid credential id:{} in app name:{} ", wanted, App().name),
                               base::Because("no_credential").At("telegram_cred"));
        return bot;
    }

    // Asks one of those who are still to be asked by the bot; false when there is none. The votes of others may decide
    // meanwhile. `unreached` are the votes for which Telegram couldn't be asked: a later step tries again. Whom it
    // refuses to ask has the task in the message centre.
    bool AskNextByBot(const RespData& asked, std::set<std::int64_t>& unreached) const {
        // A vote without a Telegram id is not for the bot. SetAsked has to make a vote fail this
        // test, or the loop in Run would ask the same person again and again.
        const auto next = std::ranges::find_if(asked.operationList, [&](const auto& vote) {
            return vote.status == kPending && !vote.telegramId.empty() && !unreached.contains(vote.id);
        });
        if (asked.approval.status != kPending || next == asked.operationList.end()) return false;
        // An outage may have lasted longer than the account.
        if (!FindApprover(next->user)) {
            // Marked as asked though nothing was sent, so that the vote doesn't come up again.
            approvals_.SetAsked(*next);
            return true;
        }
        try {
            // The bot is the one stored with the approval, whatever the setting says by now. If it
            // is gone, the error takes the same way as a failed message.
            const auto bot = chat_.bots.Find(chat_.telegram, asked.approval.project, asked.approval.credId);
            if (!bot) base::ThrowInvalid("the credential of the bot is gone");
            chat::QuestionParts question = PartsOf(asked.approval);
            // The notes are in the language of the person who is asked, not of the one who started
            // the run.
            const std::string language = accounts_.languages.GetLanguage(next->user);
            for (const std::string& note :
                 {AskedBy(Execution().Record(), catalogues_, language),
                  DisabledOwnerNote(accounts_.projects, catalogues_, next->project, language)})
                if (!note.empty()) question.push_back({"\n\n" + note, true});
            chat_.approvalButtons.SendTelegramApproval(*bot, asked.approval, *next, question, StopToken());
        } catch (const storage::Unavailable&) {
            // Not a failure of the bot: it leaves the step, and the vote stays unmarked.
            throw;
        } catch (const base::Error& error) {
            if (StopToken().stop_requested()) throw;  // the next start repeats the step
            Error(fmt::format("the bot can't ask {}: {}", next->user, error.what()));
            // Neither refused for good nor possibly delivered, so a later step may try again. The
            // id is new to the set, so this returns true and the loop goes on to the next person.
            // An unconfirmed message falls through and counts as asked, since a second one might
            // reach somebody twice.
            if (!chat::IsFinal(error) && !chat::IsUnconfirmed(error)) return unreached.insert(next->id).second;
        }
        // Only after sending: if the process dies in between, the question is repeated rather than
        // lost.
        approvals_.SetAsked(*next);
        return true;
    }

    // Its title and text, as they were asked. What expressions have given may come from a stranger.
    chat::QuestionParts PartsOf(const workspace::Approval& approval) const {
        chat::QuestionParts parts;
        std::string whole;
        // `whole` grows along with the parts, for the comparison at the end.
        const auto add = [&](std::string text, bool is_value) {
            whole += text;
            parts.push_back({std::move(text), is_value});
        };
        const auto add_setting = [&](std::string_view key) {
            const workflows::Template* const setting = engine::TemplateOf(Node(), key);
            if (!setting) return add(Settings().Text(key), false);
            // There is one value per expression, in their order, so the iterator moves on only at
            // an expression. "Pay {x} now" with x = 20 gives "Pay " and " now" as fixed text and
            // "20" as a value.
            const std::vector<std::string> values = ValuesOf(*setting);
            auto value = values.begin();
            for (const workflows::Template::Piece& piece : setting->pieces)
                add(piece.isExpression ? *value++ : piece.text, piece.isExpression);
        };
        add_setting("title");
        add("\n\n", false);
        add_setting("content");
        std::string asked = approval.name + "\n\n" + approval.content;
        // The expressions are evaluated again here and may give something else than when the
        // approval was stored. If "Pay 20" was stored and "Pay 25" comes out, people still get
        // "Pay 20", but as a single value, because its fixed parts can't be told apart any more.
        // Both sides need the same blank line between title and content.
        return whole == asked ? parts : chat::QuestionParts{{std::move(asked), true}};
    }

    // The longer somebody has waited for the question, the less often it is tried.
    static base::Time NextAttempt(const workspace::Approval& approval) {
        // Counts from the creation of the approval, so no number of attempts has to be stored.
        const base::Time now = base::Now();
        return now + kBackoff.ForAge(now - approval.createAt);
    }

    // Only prepares: the record, the votes and the notices are written by the function given to
    // Writing.
    engine::Outcome Ask(const std::vector<std::string>& users) const {
        const std::optional<chat::Bot> bot = ChosenBot();
        const runs::Execution& run = Execution().Record();
        const base::Time now = base::Now();
        // Without a timeout this is the zero time, and expireAt below is stored as 0. With one of
        // 60 seconds, a start at 1000.7 gives 1060, as fractions are cut off.
        const base::Time until = timeout_.count() > 0 ? now + timeout_ : base::Time();
        // A credId of 0 means that no bot asks; the writing function tests for it.
        const workspace::Approval approval{
            .credId = bot ? bot->credentialId : 0,
            .workflowId = run.workflowId,
            .project = run.project,
            .workflowUser = run.user,
            .executionUid = run.uid,
            .appInstId = App().instId,
            .index = Instance().index,
            .name = Settings().Text("title"),
            .content = Settings().Text("content"),
            .users = fmt::format("{}", fmt::join(users, ",")),
            .attr = attr_,
            .template_ = App().template_,
            .startAt = base::SecondsText(now),
            .executeIp = base::GetLocalIpV4(),
            .timeout = timeout_.count(),
            .expireAt = std::chrono::floor<std::chrono::seconds>(until).time_since_epoch().count(),
            .createAt = now,
            .updateAt = now,
            .loopIndex = Instance().loopIndex};
        const Approvals::Labels labels{Settings().Text("yes"), Settings().Text("no")};
        std::vector<accounts::Notice> notices;
        std::vector<Approvals::Approver> approvers;
        // Both lists follow the order of `users`, since the votes are matched to the notices by
        // position.
        for (const std::string& user : users) {
            notices.push_back(NoticeFor(user, approval));
            // An empty id keeps AskNextByBot away from the vote. The person still gets the notice.
            approvers.push_back({user, bot ? TelegramIdOf(user) : ""});
        }

        // The function runs after Ask has returned, so it holds copies of the locals, and a
        // pointer to the runs instead of the node.
        return Wait(json::ToValue(RespData{approval, {}}), until)
            .Writing([=, runs = &runs_, key = Key()](storage::Connection& connection) {
                const auto votes = Approvals::AddApproval(connection, approval, approvers, labels);
                for (std::size_t at = 0; at < votes.size(); ++at) {
                    accounts::Notice notice = notices[at];
                    // The mark comes from the stored vote, so the title can't be completed any
                    // earlier.
                    notice.title += workspace::MarkOf(votes[at]) + approval.name;
                    accounts::Messages::Add(connection, notice);
                }
                // Brings about the next step, in which the bot asks. Without it that step would
                // not come before something else woke the node.
                if (approval.credId > 0) runs->Signal(connection, key);
            });
    }

    std::string TelegramIdOf(const std::string& name) const {
        // The account may have gone since Approvers found it; then the bot has nobody to ask.
        const auto user = FindApprover(name);
        return user ? user->telegramId : "";
    }

    // The number of the vote is still missing in its title.
    accounts::Notice NoticeFor(const std::string& user, const workspace::Approval& approval) const {
        const std::string language = accounts_.languages.GetLanguage(user);
        const auto text = [&](std::string_view key) { return std::string(catalogues_.Text(language, key)); };
        std::string content = catalogues_.Text(language, "approval_template", flag_.publicHost + "/#/approval_list");
        // The last "%s" gives way to the content: "Please check: %s" with "Rent" becomes "Please
        // check: Rent". A text without the mark stays as it is.
        if (const auto place = content.rfind("%s"); place != std::string::npos)
            content.replace(place, 2, approval.content);
        return {.project = approval.project,
                .user = user,
                .sender = approval.workflowUser,
                .type = text("user_task"),
                .title = text("please_approval"),
                .content = std::move(content),
                .executionUid = approval.executionUid};
    }

    const std::string attr_;
    // Zero when there is no limit.
    const std::chrono::seconds timeout_;
    const config::CmdFlag& flag_;
    const config::Catalogues& catalogues_;
    accounts::Accounts& accounts_;
    Approvals& approvals_;
    workspace::AbsentPeople& absent_people_;
    chat::Bundle& chat_;
    runs::Runs& runs_;
};

}  // namespace

// AddNodes declares this function by its name, so it stands outside of the anonymous namespace.
// The services follow the order of the constructor's parameters after the setup.
void AddApproval(engine::Factory& factory, const Services& services) {
    factory.Add<Approval>("approval", services.settings, services.catalogues, services.accounts, services.workspace,
                          services.chat, services.runs.live);
}

}  // namespace nodes
