/*
 * Asks people by mail for a decision and turns their votes into the branch that the workflow
 * follows. Run looks for an approval stored under the node's key: without one, Ask hands it over
 * to be written together with the wait; while it is open and not marked as sent, SendMails posts
 * the mails; otherwise Continue turns its status into a wait or a branch. If the settings name an
 * approval of another node, TakeUp polls that one instead. Each step begins by reading missing_
 * back from the stored output, because OutputOf writes it out again.
 */
#include <fmt/format.h>
#include <fmt/ranges.h>

#include <algorithm>

#include "accounts/accounts.h"
#include "accounts/credentials/credentials.h"
#include "accounts/languages.h"
#include "base/crypto/crypto.h"
#include "base/text/values.h"
#include "config/catalogues.h"
#include "http/client/mail.h"
#include "nodes/nodes.h"
#include "nodes/people/asked_by.h"
#include "nodes/people/disabled_owner.h"
#include "nodes/waiting_time.h"
#include "workspace/bundle.h"
#include "workspace/email_approvals/email_approval_pages.h"
#include "workspace/email_approvals/email_approvals.h"
#include "workspace/files/named_files.h"

namespace nodes {
namespace {

using namespace std::chrono_literals;
using Approval = workspace::EmailApproval;
using Votes = workspace::EmailApprovals::Votes;

// Given to each mail by itself, so a round of many mails may take longer than this.
constexpr auto kMailTimeout = 10s;
// For TakeUp, which has to look again by itself.
constexpr auto kPollInterval = 5s;
constexpr std::string_view kRules[] = {"any", "and", "or"};

// The fields of an "smtp" credential as Sender reads them. An empty `from` is allowed and becomes
// the username there.
struct Smtp {
    std::string username;
    std::string password;
    std::string host;
    std::int64_t port = 0;
    std::string from;
};
BOOST_DESCRIBE_STRUCT(Smtp, (), (username, password, host, port, from))

struct EmailOperationItem {
    std::string user;
    std::int64_t status = 0;
    std::string comment;
    std::string startAt;
    std::string endAt;

    static constexpr json::Keys kJsonKeys = json::Keys::Capital;
};
BOOST_DESCRIBE_STRUCT(EmailOperationItem, (), (user, status, comment, startAt, endAt))

struct EmailApprovalOutput {
    std::string approvalId;
    std::vector<EmailOperationItem> operations;
    std::int64_t status = 0;
    std::string startAt;
    std::string endAt;
    std::string type;
    std::vector<std::string> missingAttachments;

    static constexpr json::Keys kJsonKeys = json::Keys::Capital;
    static constexpr std::string_view kJsonOptional[] = {"missingAttachments"};
};
BOOST_DESCRIBE_STRUCT(EmailApprovalOutput, (),
                      (approvalId, operations, status, startAt, endAt, type, missingAttachments))

// Asks people by mail to approve or reject, and waits for their votes. Its first step stores the approval, the next one
// sends the mails, each further one looks at the votes.
class EmailApproval final : public engine::BaseApp, engine::Waits {
public:
    EmailApproval(const engine::NodeSetup& setup, const config::Catalogues& catalogues, accounts::Accounts& accounts,
                  const workspace::NamedFiles& files, workspace::EmailApprovals& approvals,
                  const workspace::EmailApprovalPages& pages)
        : BaseApp(setup),
          catalogues_(catalogues),
          accounts_(accounts),
          files_(files),
          approvals_(approvals),
          pages_(pages) {
        // Values up to 0.1 count as not set: 0 gives 24 hours, while 0.5 goes to WaitingTime. This
        // stands before the return below because later steps need timeout_ too, for the end told
        // in the mails and for TakeUp.
        timeout_ = Settings().Number("timeout") > 0.1 ? WaitingTime(Settings(), "timeout") : 24h;
        // What follows on a vote goes by what was asked, even if an expression has another value by then.
        if (Instance().deadline.IsSet()) return;
        constexpr const char* kIncomplete = "title/members/type is required";
        if (Settings().Trimmed("title").empty()) Refuse(kIncomplete, base::Because("empty").At("title"));
        if (Addresses("members").empty()) Refuse(kIncomplete, base::Because("empty").At("members"));
        // Compared exactly once trimmed, so "or" passes and "Or" is refused.
        if (std::ranges::find(kRules, Settings().Trimmed("type")) == std::end(kRules))
            Refuse(kIncomplete, base::Because("empty").At("type"));
    }

    engine::Outcome Run() override {
        // Has to come before the branches: OutputOf puts missing_ into each output, and a later
        // step would otherwise replace the list of an earlier one with an empty one.
        missing_ = MissingSoFar();
        std::optional<Votes> votes = approvals_.GetApprovalOf(Key());
        if (votes) {
            // An approval that has closed goes straight to Continue, even if some of its mails
            // were never sent.
            if (votes->approval.status == Approval::kOpen && !votes->approval.isSent) return SendMails(*votes);
            return Continue(*votes);
        }
        // Looked at only when the node has no approval of its own, so one that was asked for here
        // is never polled like another node's.
        if (const std::string id = Settings().Trimmed("approval_id"); !id.empty()) return TakeUp(id);
        return Ask();
    }

    // Needs no node object: the key is enough to find the approval, and the change goes through
    // the connection of the caller.
    static void Cancelled(storage::Connection& connection, const runs::InstanceKey& key, runs::CancelReason reason) {
        workspace::EmailApprovals::Close(connection, key, reason);
    }

private:
    // Without repetitions: each member has one vote. An expression may give several addresses at once.
    std::vector<std::string> Addresses(std::string_view key) const {
        std::vector<std::string> addresses;
        for (const std::string& element : Texts(key)) {
            std::string_view rest = element;
            while (!rest.empty()) {
                // Without a further comma find gives npos, which min turns into the length of the
                // rest. "a, b,,a" becomes a and b: the empty piece and the repetition are dropped.
                const auto end = std::min(rest.find(','), rest.size());
                const std::string address(base::Trim(rest.substr(0, end)));
                // The 1 takes the comma away as well. After the last piece there is none, and min
                // keeps the prefix within the text, as remove_prefix requires.
                rest.remove_prefix(std::min(end + 1, rest.size()));
                if (!address.empty() && std::ranges::find(addresses, address) == addresses.end())
                    addresses.push_back(address);
            }
        }
        return addresses;
    }

    // Without empty ones.
    std::vector<std::string> Texts(std::string_view key) const {
        std::vector<std::string> texts = Settings().AllTexts(key);
        std::erase(texts, "");
        return texts;
    }

    // A text of nothing but blanks counts as empty too and gives `otherwise`.
    std::string TextOr(std::string_view key, std::string_view otherwise) const {
        std::string text = Settings().Trimmed(key);
        return text.empty() ? std::string(otherwise) : text;
    }

    // Ask calls this only to see whether it fails, SendMails for its value. The credential is
    // looked up for the run's project.
    Smtp Sender() const {
        auto sender = accounts_.credentials.Need<Smtp>(Execution().Record().project, "smtp", Settings().Integer("cred"),
                                                       App().name);
        if (sender.from.empty()) sender.from = sender.username;
        return sender;
    }

    // Sends nothing itself. The mails go out in a later step, once Run finds the approval stored,
    // so nobody is asked about an approval that doesn't exist. Whatever can be checked beforehand
    // fails here, before anything is handed over for writing.
    engine::Outcome Ask() {
        const std::vector<std::string> members = Addresses("members");
        // One bad address refuses the whole question. Followers aren't checked, since a failed
        // mail to them doesn't stop the node.
        for (const std::string& member : members)
            if (!http::IsMailAddress(member))
                return Fail("this is no mail address: " + member,
                            base::Because("mail_address").At("members").With("value", member));
        Sender();  // which fails while nobody has been asked yet
        const base::Time now = base::Now();
        const runs::InstanceKey key = Key();
        // Kept in the approval as lang, so that the later steps write their mails in the language
        // chosen here.
        const std::string language = accounts_.languages.GetLanguage(Execution().Record().user);
        Approval approval{.workflowId = Execution().Record().workflowId,
                          .executionUid = key.executionUid,
                          .approvalId = base::RandomHex(16),
                          .title = Settings().Trimmed("title"),
                          .content = Settings().Trimmed("text_content"),
                          .members = fmt::format("{}", fmt::join(members, ",")),
                          .followers = fmt::format("{}", fmt::join(Addresses("followers"), ",")),
                          .type = Settings().Trimmed("type"),
                          .trueText = TextOr("true_text", catalogues_.Text(language, "approvals.approve")),
                          .falseText = TextOr("false_text", catalogues_.Text(language, "approvals.reject")),
                          .startAt = base::SecondsText(now),
                          .project = key.project,
                          .nodeId = key.nodeId,
                          .index = key.index,
                          .loopIndex = key.loopIndex,
                          .lang = language};
        Info(fmt::format("{}, timeout: {}", approval.title, timeout_.count()));
        // The same `now` gives startAt and the deadline. The mails tell startAt + timeout_ as the
        // end, which agrees with this deadline as long as the setting still gives the same
        // timeout. Asked at 10:00 with 24 hours, both are 10:00 on the next day.
        return Wait(OutputOf({approval, {}}), now + timeout_)
            .Writing([this_ = &approvals_, approval, members](storage::Connection& connection) {
                // Works on copies of the approval and the members, as this may run after Ask has
                // returned; only the store is reached through a pointer.
                this_->AddEmailApproval(connection, approval, members);
            });
    }

    // A step that is repeated goes on with the first mail that isn't known to be out.
    engine::Outcome SendMails(const Votes& votes) {
        const Approval& approval = votes.approval;
        const Smtp sender = Sender();
        http::MailClient client({.host = sender.host,
                                 .port = static_cast<int>(sender.port),
                                 .user = sender.from,
                                 .otherUser = sender.username,
                                 .password = sender.password});
        // Has to live until the last mail is out: the attachments name these open descriptors and
        // not the files' own paths. Dropping `files` earlier would leave them pointing at nothing.
        const std::vector<base::File> files = OpenAttachments();
        // A copy, so that the notes show in the mails while the approval given to SetSent and
        // IsOpen stays as it was stored.
        Approval shown = approval;
        for (const std::string& note :
             {AskedBy(Execution().Record(), catalogues_, approval.lang),
              DisabledOwnerNote(accounts_.projects, catalogues_, approval.project, approval.lang)})
            if (!note.empty()) shown.content += "\n\n" + note;
        // With a vote the mail is for a member; followers get nullptr, as they have none.
        const auto mail_to = [&](const std::string& address, const workspace::EmailApprovalOperation* vote) {
            auto text = pages_.Mail(shown, vote, base::TimeFromText(approval.startAt) + timeout_);
            return http::Mail{.senderName = std::string(catalogues_.Text(approval.lang, "approval_mail.sender")),
                              .from = sender.from,
                              .to = address,
                              .subject = approval.title,
                              .html = std::move(text.html),
                              .text = std::move(text.plain),
                              .attachments = attachments_};
        };
        // The first answers may decide, and another branch of an event gateway may be first.
        const auto is_open = [&] { return approvals_.IsOpen(approval); };
        for (const auto& vote : votes.operations) {
            // The store is asked again before each mail, so once the approval has closed, the
            // members left over get none. Testing isSent first spares that lookup for mails
            // already out.
            if (vote.isSent || !is_open()) continue;
            if (std::optional<engine::Outcome> failure = Send(client, mail_to(vote.user, &vote))) {
                // The failure carries the output too, so that the votes and the missing
                // attachments can still be seen.
                failure->output = OutputOf(votes);
                return *std::move(failure);
            }
            // Marked right after its own mail and not after the loop. If the third of five mails
            // fails, the first two are marked and a repeated step begins with the third.
            approvals_.SetSent(approval, vote);
        }
        // Whether these arrive decides nothing.
        for (const std::string& follower : Addresses("followers"))
            if (is_open()) Send(client, mail_to(follower, nullptr));
        // Comes last because it keeps Run from coming back here. Set any earlier, a step that
        // broke off would leave the remaining mails unsent for good.
        approvals_.SetSent(approval);
        // Read again, since `votes` is from before the sending and people may have answered in the
        // meantime.
        return Continue(*approvals_.GetApprovalOf(Key()));
    }

    // The failure, if it is one.
    std::optional<engine::Outcome> Send(http::MailClient& client, const http::Mail& mail) {
        try {
            client.Send(mail, kMailTimeout, StopToken());
        } catch (const base::Error& error) {
            Error(fmt::format("{}, {}, {}, error:{}", mail.from, mail.to, mail.subject, error.what()));
            base::Reason reason = base::ReasonOf(error);
            // An address that is wrong or refused points at the members, any other failure at the
            // credential.
            reason.setting = reason.code == "mail_address" || reason.code == "mail_refused" ? "members" : "cred";
            // Of many members, only one may have a wrong address.
            if (reason.code == "mail_refused") reason.detail = mail.to + ": " + reason.detail;
            return Fail(error.what(), std::move(reason));
        }
        Info(fmt::format("{}, {}, {}, send success", mail.from, mail.to, mail.subject));
        return std::nullopt;
    }

    // The output tells at each step what the mails went without.
    std::vector<std::string> MissingSoFar() const {
        const auto output = ReadRun([this](const runs::Run&) { return Instance().output; });
        // Before the first output is stored, or when it is no object, nothing is missing yet.
        return output && output->is_object() ? json::To<EmailApprovalOutput>(*output).missingAttachments
                                             : std::vector<std::string>();
    }

    // The mails read them while these stay open.
    std::vector<base::File> OpenAttachments() {
        // A repeated step looks for all files again. Without this, a path that MissingSoFar has
        // loaded would be listed twice.
        missing_.clear();
        std::vector<base::File> files;
        for (const engine::FilledText& name : FileNames("attachments")) {
            const std::string& path = name.text;
            auto file = OpenAttachment(name);
            // A missing file holds no mail back. Its path goes into the output, and the mails
            // leave without it.
            if (!file) {
                Error("attach file is not exist: " + path);
                missing_.push_back(path);
                continue;
            }
            // Goes by the descriptor, so the mail gets the file that was opened even if its path
            // leads to another one by then. Descriptor 7 gives /proc/self/fd/7, while the
            // attachment keeps the name from the path.
            attachments_.push_back({.name = std::filesystem::path(path).filename().string(),
                                    .file = fmt::format("/proc/self/fd/{}", file->file.Number())});
            files.push_back(std::move(file->file));
        }
        return files;
    }

    // Nothing when there is none that may be named so.
    std::optional<base::Folder::PlainFile> OpenAttachment(const engine::FilledText& name) const try {
        return files_.Open(Execution(), name);
    } catch (const base::Failure& refused) {
        // Only a base::Failure ends as a missing file; other exceptions leave the step.
        Error(refused.what());
        return std::nullopt;
    }

    engine::Outcome Continue(const Votes& votes) {
        SetParameter("approval_id", json::Value(votes.approval.approvalId));
        json::Value output = OutputOf(votes);
        switch (votes.approval.status) {
            // Gives no end of its own, as Ask has set one together with the approval.
            case Approval::kOpen: return Wait(std::move(output));
            case Approval::kApproved: return Follow("true", std::move(output));
            case Approval::kRejected: return Follow("false", std::move(output));
            // Whatever is neither open nor decided comes here, such as the kEnded that TakeUp
            // sets.
            default: return Follow("terminate", std::move(output));
        }
    }

    // Waits for an approval that another node has asked for, whose votes wake only that one.
    engine::Outcome TakeUp(const std::string& id) {
        std::optional<Votes> votes = approvals_.GetEmailApproval(id);
        // An approval of another project gets the same answer as an unknown id, so the message
        // doesn't tell that it exists.
        if (!votes || votes->approval.project != Execution().Record().project)
            return Fail("there is no approval " + id);
        const base::Time now = base::Now();
        // The other approval's start, but this node's timeout: begun at 10:00 with an hour here,
        // the end is 11:00, whenever this node was reached.
        const base::Time end = base::TimeFromText(votes->approval.startAt) + timeout_;
        // Looks again after five seconds or at the end, whichever is first; three seconds before
        // the end it waits only three.
        if (votes->approval.status == Approval::kOpen && now < end)
            return Wait(OutputOf(*votes), std::min<base::Time>(now + kPollInterval, end));
        if (votes->approval.status == Approval::kOpen) {
            // Changes this copy only. The stored approval stays open for the node that asked,
            // while this one goes on to "terminate".
            votes->approval.status = Approval::kEnded;
            votes->approval.endAt = base::SecondsText(now);
        }
        return Continue(*votes);
    }

    json::Value OutputOf(const Votes& votes) const {
        const Approval& approval = votes.approval;
        EmailApprovalOutput output{.approvalId = approval.approvalId,
                                   .status = approval.status,
                                   .startAt = approval.startAt,
                                   .endAt = approval.endAt,
                                   .type = approval.type,
                                   .missingAttachments = missing_};
        // The values follow the order of the fields in EmailOperationItem, so both have to change
        // together.
        for (const auto& vote : votes.operations)
            output.operations.push_back({vote.user, vote.status, vote.comment, base::SecondsText(vote.createAt),
                                         base::SecondsText(vote.updateAt)});
        return json::ToValue(output);
    }

    const config::Catalogues& catalogues_;
    accounts::Accounts& accounts_;
    const workspace::NamedFiles& files_;
    workspace::EmailApprovals& approvals_;
    const workspace::EmailApprovalPages& pages_;
    std::chrono::seconds timeout_;
    // Of use only while SendMails holds the opened files.
    std::vector<http::Mail::Attachment> attachments_;
    std::vector<std::string> missing_;  // the paths of those that aren't there
};

}  // namespace

// The nodes keep references to these services, which therefore have to outlive them.
void AddEmailApproval(engine::Factory& factory, const Services& services) {
    factory.Add<EmailApproval>("email-approval", services.catalogues, services.accounts, services.workspace.namedFiles,
                               services.workspace.emailApprovals, services.workspace.emailApprovalPages);
}

}  // namespace nodes
