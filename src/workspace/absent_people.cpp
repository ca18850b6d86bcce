#include "workspace/absent_people.h"

#include <map>
#include <string>
#include <utility>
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

// What somebody is asked, by an approval or a form.
struct Question {
    std::string user;
    std::string project;
    std::string executionUid;
    std::string name;
    std::string author;  // of the workflow
};

std::vector<Question> FindOpenQuestions(storage::Connection& connection) {
    const auto rows = connection.Run(
        "select v.user, v.project, v.execution_uid, v.name, a.workflow_user from approval_operation v "
        "join approval a on a.id=v.approval_id where v.status=0 union all "
        "select user, project, execution_uid, name, workflow_user from form_inst_operation where status=0",
        {});
    std::vector<Question> questions;
    while (rows->Next())
        questions.push_back({rows->Text(0), rows->Text(1), rows->Text(2), rows->Text(3), rows->Text(4)});
    return questions;
}

}  // namespace

void AbsentPeople::Report() {
    std::map<std::pair<std::string, std::string>, bool> absent;
    const auto is_absent = [&](const Question& question) {
        const auto [found, is_new] = absent.try_emplace({question.project, question.user});
        if (is_new) found->second = !accounts_.users.GetUserToAsk(question.project, question.user);
        return found->second;
    };
    accounts::OnEach(databases_, [&](storage::Database& database) {
        for (const Question& question : database.Read(FindOpenQuestions)) {
            if (!is_absent(question)) continue;
            const std::string author = accounts_.projects.WorksAs(question.project, question.author);
            if (author.empty()) continue;  // the project is gone, and its runs follow
            const std::string language = accounts_.languages.GetLanguage(author);
            accounts_.messages.AddOrUpdateMessage(
                {.project = question.project,
                 .user = author,
                 .type = std::string(catalogues_.Text(language, "user_task")),
                 .title = catalogues_.Text(language, "approvals.absent_title", question.user),
                 .content = catalogues_.Text(language, "approvals.absent_text", question.name) + " " +
                            config::PublicLink(settings_, "/#/execution/" + question.executionUid),
                 .isDaily = false});
        }
    });
}

}  // namespace workspace
