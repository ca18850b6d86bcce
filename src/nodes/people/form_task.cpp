/*
 * Hands a form to people and ends once enough of them have submitted it. On the first run nothing
 * is stored under the node's key, so Ask checks the form and the members and returns a wait that
 * also writes the tasks and a notice for each person. Later runs find the stored form and either
 * wait on, finish with its output, or fail because it is no longer to do and has no submission.
 */
#include <fmt/format.h>
#include <fmt/ranges.h>

#include <algorithm>
#include <map>

#include "accounts/accounts.h"
#include "accounts/languages.h"
#include "accounts/messages/messages.h"
#include "accounts/users.h"
#include "base/text/values.h"
#include "config/catalogues.h"
#include "config/settings.h"
#include "nodes/nodes.h"
#include "workspace/absent_people.h"
#include "workspace/bundle.h"
#include "workspace/forms/form_tasks.h"
#include "workspace/forms/forms.h"

namespace nodes {
namespace {

using workspace::FormInst;

// Gives people a form, and waits until one or all of them have submitted it.
class FormTask final : public engine::BaseApp, engine::Waits {
public:
    FormTask(const engine::NodeSetup& setup, const config::CmdFlag& flag, const config::Catalogues& texts,
             accounts::Accounts& accounts, workspace::Bundle& workspace)
        : BaseApp(setup), flag_(flag), texts_(texts), accounts_(accounts), workspace_(workspace) {}

    engine::Outcome Run() override {
        const auto form = workspace_.formTasks.GetFormInst(Key());
        if (!form) return Ask();
        if (form->form.status == FormInst::kTodo) return Wait(OutputOf(*form));
        if (form->submissions.empty()) {
            // The stored members are the one comma-joined text that Ask made, so this list has a
            // single element.
            ReportAbsent({form->form.members});
            return Fail("the accounts of all who were asked have been deleted", base::Because("gone").At("members"));
        }
        return Done(OutputOf(*form));
    }

    static void Cancelled(storage::Connection& connection, const runs::InstanceKey& key, runs::CancelReason) {
        workspace::FormTasks::Cancel(connection, key);
    }

private:
    json::Object OutputOf(const workspace::SubmittedForm& form) const {
        return form.Output(texts_, accounts_.languages.GetLanguage(Execution().Record().user));
    }

    void ReportAbsent(const std::vector<std::string>& names) const {
        workspace_.absentPeople.ReportFailure(Execution().Record(), names,
                                              engine::Settings(App().parameters).AllTexts("members"));
    }

    // All checks come before the wait is returned, so a failure here leaves no task and no notice
    // behind.
    engine::Outcome Ask() {
        const std::string uid = Settings().Trimmed("form");
        const auto form = workspace_.forms.GetForm(Execution().Record().project, uid);
        if (!form) return Fail("the form doesn't exist", base::Because("gone").At("form"));
        const std::vector<std::string> people = People();
        if (people.empty()) {
            const std::vector<std::string> missing = Settings().AllTexts("members");
            // An empty setting also ends up here, but then there are no names to report.
            if (!missing.empty()) ReportAbsent(missing);
            return Fail("there is nobody to submit the form", base::Because("gone").At("members"));
        }

        // Made beforehand, each in its reader's language, so that the writing below needs nothing
        // but its connection.
        std::map<std::string, accounts::Notice> notices;
        const workspace::FormInstOperation task{
            .formUid = uid, .name = App().name, .workflowUser = Execution().Record().user, .formName = form->name};
        for (const std::string& user : people) notices[user] = NoticeFor(user, task);
        const runs::InstanceKey key = Key();
        // "any", in capitals or not, makes one submission enough; another value or none asks for
        // all. jsonStr is the form as it is now, kept with the task.
        const FormInst given{.workflowId = Execution().Record().workflowId,
                             .executionUid = key.executionUid,
                             .project = key.project,
                             .index = key.index,
                             .loopIndex = key.loopIndex,
                             .nodeId = key.nodeId,
                             .name = App().name,
                             .members = fmt::format("{}", fmt::join(people, ",")),
                             .anyone = base::SameIgnoringCase(Settings().Trimmed("attr"), "any"),
                             .jsonStr = form->jsonStr,
                             .createAt = base::Now()};
        const workspace::SubmittedForm asked{given, {}};
        // Captures copies, the host included, because it may run after Ask has returned and its
        // locals are gone.
        return Wait(OutputOf(asked)).Writing([=, host = flag_.publicHost](storage::Connection& connection) {
            workspace::FormTasks::Ask(connection, given, task, people, [&](const workspace::FormInstOperation& task) {
                // A copy, since the captured map can't be changed in here. `at` would throw for an
                // unknown user, but the notices were made from the same `people`. The link is
                // added only now, as it is made from the task handed in for this user.
                accounts::Notice notice = notices.at(task.user);
                notice.content = host + workspace::PageOf(task);
                accounts::Messages::Add(connection, notice);
            });
        });
    }

    // Each once, and without those who could never submit it.
    std::vector<std::string> People() const {
        std::vector<std::string> people;
        for (const std::string& name : Settings().AllTexts("members")) {
            const auto account = accounts_.users.GetUserToAsk(Execution().Record().project, name);
            // Repetitions are found by the account's own name and not by what was written, so two
            // entries that lead to the same account give one task. An entry without an account is
            // logged and left out, and the others are still asked.
            if (!account)
                Error("gives no task to \"" + name + "\": this project has no such account, or it is disabled");
            else if (std::ranges::find(people, account->name) == people.end()) people.push_back(account->name);
        }
        return people;
    }

    // In the language of the one who gets it, not of the run's user. The content stays empty until
    // Ask's writing step puts the link there.
    accounts::Notice NoticeFor(const std::string& user, const workspace::FormInstOperation& task) const {
        const std::string language = accounts_.languages.GetLanguage(user);
        return {.project = Execution().Record().project,
                .user = user,
                .sender = Execution().Record().user,
                .type = std::string(texts_.Text(language, "user_task")),
                .title = texts_.Text(language, "you_have_form_task", workspace::TitleOf(task)),
                .content = {},
                .executionUid = Execution().Record().uid};
    }

    const config::CmdFlag& flag_;
    const config::Catalogues& texts_;
    accounts::Accounts& accounts_;
    workspace::Bundle& workspace_;
};

}  // namespace

// The nodes keep references to all four, which have to outlive them.
void AddFormTask(engine::Factory& factory, const Services& services) {
    factory.Add<FormTask>(std::string(workspace::kFormTask), services.settings, services.catalogues, services.accounts,
                          services.workspace);
}

}  // namespace nodes
