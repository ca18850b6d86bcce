#include "api/runs/webhook.h"

#include <algorithm>
#include <charconv>

#include "api/frame/routes.h"
#include "base/log/log.h"
#include "config/settings.h"
#include "runs/runs.h"
#include "workspace/email_approvals/email_approval_pages.h"
#include "workspace/email_approvals/email_approvals.h"
#include "workspace/email_approvals/vote_link.h"

namespace api {

namespace {

using workspace::EmailApproval;
using workspace::EmailApprovals;

constexpr std::string_view kRepeatedOperation = "requestError.repeatedOperation";

// The week in which the run began, "202501", and 26 hexadecimal digits.
bool IsCallbackId(std::string_view id) {
    constexpr std::size_t kWeek = 6;
    return id.size() == 32 && id.find_first_not_of("0123456789") >= kWeek &&
           id.find_first_not_of("0123456789abcdef", kWeek) == std::string_view::npos;
}

void Tell(const runs::Runs::Verdict& verdict, const Reply& reply) {
    constexpr int kTaken = 200;    // the first time, so its sender need not care
    constexpr int kTooLate = 410;  // nobody waits for it any more
    const auto refuse = [&](int status, const base::Error& refusal) {
        reply.Fail(std::make_exception_ptr(refusal), status);
    };
    switch (verdict.answered) {
        case runs::Runs::Answered::Yes: return reply.Send(Ok());
        case runs::Runs::Answered::NotExist: throw base::Error(base::codes::kNotExist);
        case runs::Runs::Answered::Repeated: return refuse(kTaken, base::Error(kRepeatedOperation));
        case runs::Runs::Answered::Cancelled:
            return refuse(kTooLate, base::Error(kRepeatedOperation, verdict.node + " is canceled"));
        case runs::Runs::Answered::NotReady: return refuse(kTooLate, base::Error(base::codes::kNotReady));
    }
}

std::string LastSegment(const http::Request& request) { return request.path.substr(request.path.rfind('/') + 1); }

// Browsers show these answers to people. The address that leads here is a secret.
void SendPage(const Reply& reply, std::string_view type, std::string body, int status = 200) {
    http::Response response{.status = status};
    response.headers.Add("Content-Type", std::string(type) + "; charset=UTF-8");
    response.headers.Add("Cache-Control", "no-store");
    response.headers.Add("Referrer-Policy", "no-referrer");
    response.body = std::move(body);
    reply.SendRaw(std::move(response));
}
void SendText(const Reply& reply, std::string text, int status = 200) {
    SendPage(reply, "text/plain", std::move(text), status);
}
void SendHtml(const Reply& reply, std::string html) { SendPage(reply, "text/html", std::move(html)); }

// `serve` gets what the link holds.
template <class Serve>
auto ForPeople(Serve serve) {
    return [serve](const Caller& caller, const http::Request& request, const Reply& reply) {
        try {
            serve(caller, LastSegment(request), reply);
        } catch (const storage::Unavailable& outage) {
            base::log::Error("approval by mail: {}: {}", outage.what(), outage.Cause());
            SendText(reply, caller.Text("approval_mail.unavailable"), 503);
        }
    };
}

}  // namespace

void WebHookApi::Register(Routes& routes) {
    // The body is not validated: it reaches the run as it is.
    const auto callback = [this](const http::Request& request, const Reply& reply) {
        const std::string id = LastSegment(request);
        if (!IsCallbackId(id)) throw base::Error(base::codes::kInvalidParams, "Invalid callback_id");
        Tell(runs_.Answer(id, request.body), reply);
    };
    const auto may_exist = [](const http::Request& head) { return IsCallbackId(LastSegment(head)); };
    const RouteOptions options{
        Right::Public,
        {.session = SessionUse::Ignore, .failures = FailureStatus::Truthful, .largeBody = may_exist, .forPages = true}};
    routes.Get("/webhook/callback/:callback_id", options, callback);
    routes.Post("/webhook/callback/:callback_id", options, callback);

    const RouteOptions for_people{Right::Public, {.session = SessionUse::Ignore}};
    routes.Get("/webhook/email_approval/:data", for_people,
               ForPeople([this](const Caller& caller, const std::string& data, const Reply& reply) {
                   AskForVote(caller, data, reply);
               }));
    routes.Post("/webhook/email_approval/:data", for_people,
                ForPeople([this](const Caller& caller, const std::string& data, const Reply& reply) {
                    Vote(caller, data, reply);
                }));
    routes.Get("/webhook/email_approval_info/:approvalId", for_people,
               ForPeople([this](const Caller&, const std::string& approval, const Reply& reply) {
                   SendInfo(approval, reply);
               }));
}

std::optional<WebHookApi::VoteLink> WebHookApi::ReadLink(const std::string& data, const Reply& reply) const {
    if (settings_.isCloudQuenriftHost) throw base::Error(base::codes::kPermissionDenied);
    std::vector<std::string> parts;
    const auto refuse = [&](std::string text) -> std::optional<VoteLink> {
        SendText(reply, std::move(text));
        return std::nullopt;
    };
    try {
        parts = workspace::DecryptVote(settings_.emailApprovalLinkKey, data);
    } catch (const base::Error&) {
        return refuse("Invalid Data");
    }
    if (parts.size() != 2) {
        reply.Send(Ok());
        return std::nullopt;
    }
    const std::string& number = parts[0];
    VoteLink link;
    const auto read = std::from_chars(number.data(), number.data() + number.size(), link.operation);
    if (read.ec != std::errc() || read.ptr != number.data() + number.size()) return refuse("Invalid Id");
    link.choice = parts[1] == "true" ? EmailApproval::kApproved : parts[1] == "false" ? EmailApproval::kRejected : 0;
    return link;
}

// Scanners open all links of a mail, so a link only asks, and the button of its page votes.
void WebHookApi::AskForVote(const Caller& caller, const std::string& data, const Reply& reply) {
    const auto link = ReadLink(data, reply);
    if (!link) return;
    const auto vote = approvals_.GetEmailApprovalOperationById(link->operation);
    const auto votes = vote ? approvals_.GetEmailApproval(vote->approvalId) : std::nullopt;
    if (!votes) return SendText(reply, caller.Text("approval_mail.gone"));
    if (vote->status != EmailApproval::kOpen)
        return SendHtml(reply, pages_.InfoPage(*votes, EmailApprovals::kRepeatedVote));
    if (votes->approval.status != EmailApproval::kOpen) return SendHtml(reply, pages_.InfoPage(*votes));
    SendHtml(reply, link->choice == EmailApproval::kOpen ? pages_.VotePage(votes->approval, *vote)
                                                         : pages_.QuestionPage(votes->approval, link->choice));
}

void WebHookApi::Vote(const Caller& caller, const std::string& data, const Reply& reply) {
    const auto link = ReadLink(data, reply);
    if (!link) return;
    bool counts = false;
    std::string refusal;
    try {
        counts = approvals_.UpdateEmailApprovalOperationById(link->operation, link->choice, "");
    } catch (const base::Error& error) {
        refusal = error.what();
        if (refusal != EmailApprovals::kRepeatedVote && refusal != storage::kNoRow) throw;
    }
    const auto vote = approvals_.GetEmailApprovalOperationById(link->operation);
    const auto votes = vote ? approvals_.GetEmailApproval(vote->approvalId) : std::nullopt;
    if (!votes) return SendText(reply, caller.Text("approval_mail.gone"));
    SendHtml(reply, counts ? pages_.VotePage(votes->approval, *vote) : pages_.InfoPage(*votes, refusal));
}

void WebHookApi::SendInfo(const std::string& approval_id, const Reply& reply) {
    if (settings_.isCloudQuenriftHost) throw base::Error(base::codes::kPermissionDenied);
    const auto votes = approvals_.GetEmailApproval(approval_id);
    if (!votes) return SendText(reply, "Not Exist");
    SendHtml(reply, pages_.InfoPage(*votes));
}

}  // namespace api
