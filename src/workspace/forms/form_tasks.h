#pragma once

#include <cstdint>
#include <functional>
#include <optional>
#include <string>
#include <vector>

#include "accounts/data_owners.h"
#include "accounts/page.h"
#include "runs/records/run_signal.h"
#include "storage/database.h"
#include "workspace/forms/form.h"
#include "workspace/forms/form_inst.h"

namespace config {
class Catalogues;
}
namespace runs {
class Runs;
}

namespace workspace {

// A form of a run, with what people have submitted.
struct SubmittedForm {
    FormInst form;
    std::vector<FormInstOperation> submissions;

    // What a node hands on to the nodes after it. Beside the answers stand the words for those that are yes or no, for
    // texts that people read.
    json::Object Output(const config::Catalogues& texts, std::string_view language) const;
};

// Somebody's task and its form.
struct Task {
    FormInst form;
    FormInstOperation own;
};

// What people know it by: the node's name, and the form's, if that is another one.
std::string TitleOf(const FormInstOperation& task);

// Where its owner fills it in: the path of a page of the editor.
std::string PageOf(const FormInstOperation& task);

// Whose tasks a caller may see; only those of `project`, if that isn't empty.
struct TaskOwner {
    std::string user;
    std::string project;
};

// The forms that start runs, and those that runs give to people. Whether such a form is finished is decided in the
// transaction of each submission; the waiting node only reads the result.
class FormTasks final : public accounts::DataOwner {
public:
    FormTasks(storage::Databases& databases, runs::Runs& runs) : databases_(databases), runs_(runs) {}

    // Starts the workflow whose first node is `link`. Returns the uid of the run, which has a stranger's rights if
    // `user` may not change the project.
    std::string Start(const FormWorkflowMap& link, const Form& form, const std::string& user,
                      const std::string& answers, bool by_stranger);
    // The same submission starts another run.
    static void CopyStart(storage::Connection& connection, const std::string& from_uid, const std::string& to_uid);

    // Stores a form with a task for each of these people, as a part of the transaction that parks its node. `asked` has
    // what the tasks say beyond the form. `notify` gets every stored task.
    static void Ask(storage::Connection& connection, FormInst form, const FormInstOperation& asked,
                    const std::vector<std::string>& people,
                    const std::function<void(const FormInstOperation&)>& notify);
    // Its run no longer waits for it.
    static void Cancel(storage::Connection& connection, const runs::InstanceKey& key);
    // The form of a node's instance.
    std::optional<SubmittedForm> GetFormInst(const runs::InstanceKey& key);

    // With an `id` of 0, the one that is still open, else the newest.
    std::optional<Task> GetTask(const TaskOwner& owner, const std::string& execution_uid, const std::string& node_id,
                                std::int64_t id = 0);
    // Who has sent the form that has started the run: runs of earlier versions don't say so.
    std::string FindSender(const std::string& project, const std::string& execution_uid);
    // False when it isn't open any more.
    bool Submit(const Task& task, const std::string& answers) {
        return Close(task, FormInstOperation::kSubmitted, answers);
    }
    // Newest first. A `status` of nothing stands for all.
    accounts::Page<FormInstOperation> GetFormInstOperationList(const TaskOwner& owner, const std::string& keyword,
                                                               std::optional<std::int64_t> status, std::int64_t limit,
                                                               std::int64_t offset);

    // Whether the run has given out a form at this node.
    bool HasForm(const std::string& execution_uid, const std::string& node_id);
    // The newest form for which any run of the workflow waits at this node.
    std::optional<FormInst> GetLatestUnSubmitFormInstByWorkflowId(const std::string& project, std::int64_t workflow_id,
                                                                  const std::string& node_id);

    // A run may have asked somebody while the account was being deleted: it must not wait for ever.
    void WithdrawDeletedUsers();
    void ForgetUser(const std::string& name) override;
    void ForgetRuns(storage::Connection& connection, std::span<const storage::Bound> uids) override;

private:
    void ForgetUser(storage::Database& database, const std::string& name);
    bool Close(const Task& task, std::int64_t status, const std::string& answers);

    storage::Databases& databases_;
    runs::Runs& runs_;
};

}  // namespace workspace
