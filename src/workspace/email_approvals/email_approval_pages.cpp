#include "workspace/email_approvals/email_approval_pages.h"

#include <fmt/format.h>

#include <boost/algorithm/string/classification.hpp>
#include <boost/algorithm/string/split.hpp>

#include <array>
#include <ctime>
#include <iomanip>
#include <sstream>

#include "base/time_zones.h"
#include "config/catalogues.h"
#include "config/links.h"
#include "workspace/email_approvals/vote_link.h"
#include "workspace/views/views.h"

namespace workspace {
namespace {

json::Value Split(const std::string& text, const char* separator) {
    std::vector<std::string> parts;
    if (!text.empty()) boost::split(parts, text, boost::is_any_of(separator));
    return json::ToValue(parts);
}

// The built-in views' own words, and the name of the value that each has a place for.
struct Word {
    std::string_view key;
    std::string_view value = {};
};
constexpr Word kWords[] = {{"language"},
                           {"yours", "EndAt"},
                           {"informs", "EndAt"},
                           {"asked"},
                           {"info"},
                           {"confirm"},
                           {"repeated"},
                           {"open"},
                           {"ended"},
                           {"decided"},
                           {"asked_at", "StartAt"},
                           {"closed_at", "EndAt"},
                           {"answers"},
                           {"colon"},
                           {"no_answers"},
                           {"no_answer"},
                           {"thanks"},
                           {"recorded_at", "Time"}};
constexpr std::string_view kSection = "approval_mail.";

// "2026-03-02 09:05:07" as the catalogue writes times.
std::string ReadableTime(std::string_view time, std::string_view form) {
    std::tm parts{};
    if (!(std::istringstream(std::string(time)) >> std::get_time(&parts, "%Y-%m-%d %H:%M"))) return std::string(time);
    std::array<char, 100> text;
    return {text.data(), std::strftime(text.data(), text.size(), std::string(form).c_str(), &parts)};
}

std::string ChoiceText(const EmailApproval& approval, std::int64_t status, std::string_view otherwise) {
    if (status == EmailApproval::kApproved) return approval.trueText;
    if (status == EmailApproval::kRejected) return approval.falseText;
    return std::string(otherwise);
}

std::string ResultText(const EmailApproval& approval) {
    if (approval.status == EmailApproval::kOpen) return "running";
    return ChoiceText(approval, approval.status, approval.status == EmailApproval::kEnded ? "terminate" : "");
}

}  // namespace

// What the mails and both pages have in common.
json::Object EmailApprovalPages::ValuesOf(const EmailApproval& approval) const {
    return {{"Title", approval.title},
            {"Content", approval.content},
            {"Lines", Split(approval.content, "\n")},
            {"Type", approval.type},
            {"Rule", catalogues_.Text(approval.lang, fmt::format("{}rule_{}", kSection, approval.type))},
            {"Members", Split(approval.members, ",")},
            {"Followers", Split(approval.followers, ",")}};
}

std::string EmailApprovalPages::Fill(std::string_view view, const EmailApproval& approval, json::Object values) const {
    json::Object words;
    for (const auto& [key, name] : kWords) {
        const json::Value* value = values.if_contains(name);
        words[key] = catalogues_.Text(approval.lang, fmt::format("{}{}", kSection, key),
                                      value ? TimeFor(approval, value->as_string()) : "");
    }
    values["Words"] = std::move(words);
    return views_.Fill(view, values);
}

std::string EmailApprovalPages::TimeFor(const EmailApproval& approval, std::string_view time) const {
    const std::string readable = ReadableTime(time, catalogues_.Text(approval.lang, fmt::format("{}time", kSection)));
    const base::Time moment = base::TimeFromText(time);
    return moment == base::Time{} ? readable : fmt::format("{} ({})", readable, base::ServersZone(moment));
}

EmailApprovalPages::MailText EmailApprovalPages::Mail(const EmailApproval& approval, const EmailApprovalOperation* vote,
                                                      base::Time end) const {
    json::Object values = ValuesOf(approval);
    values["StartAt"] = approval.startAt;
    values["EndAt"] = base::TimeText(end).substr(0, approval.startAt.size());
    values["InfoLink"] = config::PublicLink(settings_, "/v1/webhook/email_approval_info/" + approval.approvalId);
    if (vote) {
        const auto link = [&](bool approves) {
            return config::PublicLink(settings_, "/v1/webhook/email_approval/" +
                                                     EncryptVote(settings_.emailApprovalLinkKey, vote->id, approves));
        };
        values["TrueLink"] = link(true);
        values["TrueText"] = approval.trueText;
        values["FalseLink"] = link(false);
        values["FalseText"] = approval.falseText;
    }
    return {.html = Fill("email_approval.tpl", approval, values),
            .plain = Fill("email_approval_text.tpl", approval, values)};
}

std::string EmailApprovalPages::QuestionPage(const EmailApproval& approval, std::int64_t choice) const {
    json::Object values = ValuesOf(approval);
    values["Select"] = ChoiceText(approval, choice, "");
    values["IsApproval"] = choice == EmailApproval::kApproved ? "yes" : "";
    return Fill("approval_question.tpl", approval, std::move(values));
}

std::string EmailApprovalPages::VotePage(const EmailApproval& approval, const EmailApprovalOperation& vote) const {
    json::Object values = ValuesOf(approval);
    values["Select"] = ChoiceText(approval, vote.status, "ignore");
    values["Time"] = base::TimeText(vote.updateAt).substr(0, approval.startAt.size());
    return Fill("approval_operation.tpl", approval, std::move(values));
}

std::string EmailApprovalPages::InfoPage(const EmailApprovals::Votes& votes, std::string_view refusal) const {
    const EmailApproval& approval = votes.approval;
    json::Array details;
    for (const EmailApprovalOperation& vote : votes.operations) {
        const bool has_voted = vote.status != EmailApproval::kOpen;
        if (!has_voted && approval.status == EmailApproval::kOpen) continue;
        const base::Time time = has_voted ? vote.updateAt : vote.createAt;
        const std::string when = base::TimeText(time).substr(0, approval.startAt.size());
        details.push_back({{"User", vote.user},
                           {"Time", when},
                           {"When", TimeFor(approval, when)},
                           {"Comment", vote.comment},
                           {"HasVoted", has_voted ? "yes" : ""},
                           {"Result", ChoiceText(approval, vote.status, "ignore")}});
    }
    json::Object values = ValuesOf(approval);
    values["StartAt"] = approval.startAt;
    values["EndAt"] = approval.endAt;
    values["Result"] = ResultText(approval);
    // For the built-in page, which says them in better words.
    values["IsOpen"] = approval.status == EmailApproval::kOpen ? "yes" : "";
    values["IsEnded"] = approval.status == EmailApproval::kEnded ? "yes" : "";
    values["Details"] = std::move(details);
    values["Refusal"] = refusal;
    return Fill("approval_info.tpl", approval, std::move(values));
}

}  // namespace workspace
