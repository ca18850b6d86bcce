/*
 * Finds people who still have votes or forms to answer but can't be asked in that project any
 * more, and sends notices to those who can mend the workflow. Report goes through the databases,
 * collects the pairs of person and project, lets the accounts decide who is absent, and then looks
 * up what each of these is asked. ReportFailure starts from a run that has failed and needs no
 * such search. Both write their notices through NoticeFor and also tell the administrators when
 * the project names a disabled owner. Neither changes a vote or a form.
 */
#include "workspace/absent_people.h"

#include <fmt/format.h>

#include <algorithm>
#include <string>
#include <vector>

#include "accounts/accounts.h"
#include "accounts/administrators.h"
#include "accounts/languages.h"
#include "accounts/projects/projects.h"
#include "accounts/users.h"
#include "base/text/utf8.h"
#include "config/catalogues.h"
#include "config/links.h"
#include "runs/records/execution.h"

namespace workspace {
namespace {

// Absence is judged for the pair, since somebody removed from one project may still answer in
// another.
struct Person {
    std::string user;
    std::string project;
};

// Those of whom something is still asked.
std::vector<Person> FindAsked(storage::Connection& connection) {
    // The plain union drops repeated rows, so somebody with three open questions in a project is
    // looked at once. Status 0 is pending.
    const auto rows = connection.Run(
        "select user, project from approval_operation where status=0 union "
        "select user, project from form_inst_operation where status=0",
        {});
    std::vector<Person> people;
    while (rows->Next()) people.push_back({rows->Text(0), rows->Text(1)});
    return people;
}

// An approval or a form.
struct Question {
    std::string executionUid;
    std::string name;
    std::string author;  // of the workflow
};

// Here union all keeps equal rows, because two nodes of one run may ask under the same name. The
// values are bound by position, so user and project are given once for each half.
std::vector<Question> FindQuestionsFor(storage::Connection& connection, const Person& person) {
    const storage::Bound values[] = {person.user, person.project, person.user, person.project};
    const auto rows = connection.Run(
        "select v.execution_uid, v.name, a.workflow_user from approval_operation v join approval a on "
        "a.id=v.approval_id where v.user=? and v.project=? and v.status=0 union all "
        "select execution_uid, name, workflow_user from form_inst_operation where user=? and project=? and status=0",
        values);
    std::vector<Question> questions;
    while (rows->Next()) questions.push_back({rows->Text(0), rows->Text(1), rows->Text(2)});
    return questions;
}

}  // namespace

// Two checks pick out the absent: no account at all means deleted and is passed over, and a person
// who can still be asked is passed over as well. What remains is an account that exists but can't
// answer in this project.
void AbsentPeople::Report() {
    accounts::OnEach(databases_, [&](storage::Database& database) {
        for (const Person& person : database.Read(FindAsked)) {
            // What a deleted account is asked gets withdrawn, so nothing waits for it.
            if (!accounts_.users.GetUser(person.user)) continue;
            if (accounts_.users.GetUserToAsk(person.project, person.user)) continue;
            const std::string owner = accounts_.projects.GetTitle(person.project).disabledOwner;
            if (!owner.empty())
                accounts::TellAdministrators(accounts_, catalogues_, "approvals.absent_deserted_waits",
                                             {{"owner", owner}, {"person", person.user}}, false);
            const auto questions =
                database.Read([&](storage::Connection& connection) { return FindQuestionsFor(connection, person); });
            for (const Question& question : questions) {
                // One notice for each question and reader: two questions and three readers make
                // six.
                for (const std::string& reader : accounts_.projects.WhoCanMend(person.project, question.author)) {
                    accounts::Notice notice = NoticeFor(reader, person.project, person.user, "approvals.absent_text",
                                                        question.name, "/#/execution/" + question.executionUid);
                    notice.executionUid = question.executionUid;
                    // Each question is reported by itself here, while ReportFailure leaves this
                    // flag as NoticeFor returns it.
                    notice.isDaily = false;
                    accounts_.messages.AddOrUpdateMessage(notice);
                }
            }
        }
    });
}

void AbsentPeople::ReportFailure(const runs::Execution& run, const std::vector<std::string>& names,
                                 const std::vector<std::string>& chosen) {
    // Whoever tries it sees it fail.
    if (run.mode == runs::kTest) return;
    // A name counts as known if the node's author wrote it or an account has it. A single unknown
    // name replaces the whole list by the chosen ones: for "ann" and "zed", with only "ann" chosen
    // and no account "zed", the notice names just "ann".
    const bool are_known = std::ranges::all_of(names, [&](const std::string& name) {
        return std::ranges::find(chosen, name) != chosen.end() || accounts_.users.GetUser(name);
    });
    const std::string people = fmt::format("{}", fmt::join(are_known ? names : chosen, ", "));
    const std::string person(base::FirstCharacters(people, 300));
    // The notice leads to the workflow and not to the run, so repeated failures of one workflow
    // with the same people give the same text.
    for (const std::string& reader : accounts_.projects.WhoCanMend(run.project, run.user))
        accounts_.messages.AddOrUpdateMessage(NoticeFor(reader, run.project, person, "approvals.absent_failed",
                                                        run.name, fmt::format("/#/workflow/{}", run.workflowId)));
    const std::string owner = accounts_.projects.GetTitle(run.project).disabledOwner;
    if (!owner.empty())
        accounts::TellAdministrators(accounts_, catalogues_, "approvals.absent_deserted",
                                     {{"owner", owner}, {"person", person}, {"workflow", run.name}});
}

accounts::Notice AbsentPeople::NoticeFor(const std::string& reader, const std::string& project,
                                         const std::string& person, std::string_view text, const std::string& name,
                                         const std::string& page) const {
    // Each reader gets the text in their own language, so a notice can't be built once and shared
    // among readers.
    const std::string language = accounts_.languages.GetLanguage(reader);
    return {.project = project,
            .user = reader,
            .type = std::string(catalogues_.Text(language, "user_task")),
            .title = catalogues_.Text(language, "approvals.absent_title", person),
            .content = catalogues_.Text(language, text, name) + " " + config::PublicLink(settings_, page)};
}

}  // namespace workspace
