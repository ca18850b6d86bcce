#include "workspace/absent_people.h"

#include <string>
#include <vector>

#include "accounts/accounts.h"
#include "accounts/data_owners.h"
#include "accounts/languages.h"
#include "accounts/messages/messages.h"
#include "accounts/projects/projects.h"
#include "accounts/users.h"
#include "config/catalogues.h"
#include "config/links.h"

namespace workspace {
namespace {

struct Person {
    std::string user;
    std::string project;
};

// Those of whom something is still asked.
std::vector<Person> FindAsked(storage::Connection& connection) {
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

void AbsentPeople::Report() {
    accounts::OnEach(databases_, [&](storage::Database& database) {
        for (const Person& person : database.Read(FindAsked)) {
            // What a deleted account is asked gets withdrawn, so nothing waits for it.
            if (!accounts_.users.GetUser(person.user)) continue;
            if (accounts_.users.GetUserToAsk(person.project, person.user)) continue;
            const auto questions =
                database.Read([&](storage::Connection& connection) { return FindQuestionsFor(connection, person); });
            for (const Question& question : questions) {
                const std::string author = accounts_.projects.WorksAs(person.project, question.author);
                if (author.empty()) continue;  // the project is gone, and its runs follow
                const std::string language = accounts_.languages.GetLanguage(author);
                accounts_.messages.AddOrUpdateMessage(
                    {.project = person.project,
                     .user = author,
                     .type = std::string(catalogues_.Text(language, "user_task")),
                     .title = catalogues_.Text(language, "approvals.absent_title", person.user),
                     .content = catalogues_.Text(language, "approvals.absent_text", question.name) + " " +
                                config::PublicLink(settings_, "/#/execution/" + question.executionUid),
                     .executionUid = question.executionUid,
                     .isDaily = false});
            }
        }
    });
}

}  // namespace workspace
