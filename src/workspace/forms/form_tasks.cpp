/*
 * Stores the forms that start runs or that runs hand to people, and takes in the answers. Start
 * writes a finished form together with its new run; Ask writes an open form with one task per
 * person, and Close later ends such a task, wakes the run and decides whether the whole form is
 * done. A form and its tasks lie in the database of their project, so calls that don't know the
 * project search all databases. Most changes are guarded by the expected status in their where
 * clause, so that a task or form that has already ended isn't changed again.
 */
#include "workspace/forms/form_tasks.h"

#include <fmt/format.h>

#include "accounts/messages/messages.h"
#include "accounts/page_of_all.h"
#include "accounts/projects/projects.h"
#include "accounts/user.h"
#include "base/crypto/crypto.h"
#include "config/catalogues.h"
#include "http/message.h"
#include "runs/records/where_clause.h"
#include "runs/runs.h"

namespace workspace {
namespace {

using storage::Connection;
using Operation = FormInstOperation;

// Expects its values in this order: the user, the project twice, then the silenced projects for
// kMayAsk. An empty project switches that filter off. Conditions appended to it must bind their
// values after these four.
const std::string kOwned =
    fmt::format("where user=? and user_is_gone=0 and (?='' or project=?) and {}", accounts::kMayAsk);

// The run and the node are part of the hash, so executionUid, nodeId, workflowId and index must be
// set before this is called, and a copied form needs a new uid.
std::string UidOf(const FormInst& form) {
    return base::MD5(fmt::format("{}{}{}{}", form.workflowId, form.executionUid, form.nodeId, form.index));
}

// Text that can't be parsed, or that holds something other than an object, counts as no answers,
// so one bad row doesn't spoil the output of the whole form.
json::Object AnswersOf(const Operation& submission) {
    try {
        json::Value answers = json::Parse(submission.submitData);
        if (answers.is_object()) return std::move(answers.get_object());
    } catch (const base::Error&) {
    }
    return {};
}

// Sorted by the tasks' ids, which is the order in which they were stored and not that in which
// people answered.
std::vector<Operation> Submissions(Connection& connection, std::int64_t form_id) {
    return connection.Select<Operation>("where form_inst_id=? and status=? order by id", form_id,
                                        Operation::kSubmitted);
}

std::optional<FormInst> FindForm(Connection& connection, const runs::InstanceKey& key) {
    return connection.Find<FormInst>("where execution_uid=? and node_id=? and `index`=? and loop_index=?",
                                     key.executionUid, key.nodeId, key.index, key.loopIndex);
}

// Those of the form that nobody needs any more.
void CloseOpen(Connection& connection, const FormInst& form, std::int64_t status) {
    // The open tasks must be read before the update, which would leave nothing for this condition
    // to find. Their notices are marked as read, since nobody has to act on them now.
    const std::string open = "where form_inst_id=? and status=?";
    for (const Operation& task : connection.Select<Operation>(open, form.id, Operation::kOpen))
        accounts::Messages::SetTaskRead(connection, task.user, PageOf(task));
    connection.Update<Operation>("status=? " + open, status, form.id, Operation::kOpen);
}

// Nothing if the form's row is gone, so callers never get a task without its form.
std::optional<Task> WithForm(Connection& connection, Operation own) {
    auto form = connection.Find<FormInst>("where id=?", own.formInstId);
    if (!form) return std::nullopt;
    return Task{*std::move(form), std::move(own)};
}

}  // namespace

json::Object SubmittedForm::Output(const config::Catalogues& texts, std::string_view language) const {
    json::Array list;
    for (const Operation& one : submissions) {
        json::Object answers = AnswersOf(one);
        json::Object words;
        // Only yes or no answers get words: {"ok": true, "days": 3} gives words for "ok" alone.
        // This loop has to end before `answers` is moved into the list below.
        for (const auto& [key, answer] : answers)
            if (answer.is_bool()) words[key] = texts.Text(language, answer == true ? "answers.yes" : "answers.no");
        list.push_back({{"opId", one.id},
                        {"user", one.user},
                        {"submitData", std::move(answers)},
                        {"words", std::move(words)},
                        {"status", one.status},
                        {"submitAt", base::SecondsText(one.updateAt)}});
    }
    return {{"name", form.name},
            {"members", form.members},
            {"createAt", base::SecondsText(form.createAt)},
            {"submitList", std::move(list)}};
}

// A task named "Check" with the form "Holiday" becomes "Check: Holiday". If the form's name is
// empty or also "Check", it stays "Check".
std::string TitleOf(const Operation& task) {
    return task.formName.empty() || task.formName == task.name ? task.name : task.name + ": " + task.formName;
}

// Needs the id that the task gets when it is inserted. The same path is passed to SetTaskRead when
// a task closes, so a change here also affects how notices are matched. The node's id is encoded
// because it stands in a query.
std::string PageOf(const Operation& task) {
    return fmt::format("/#/form_inst?executionUid={}&instId={}&opId={}", task.executionUid,
                       http::EncodePercent(task.nodeId), task.id);
}

std::string FormTasks::Start(const FormWorkflowMap& link, const Form& form, const std::string& user,
                             const std::string& answers, bool by_stranger) {
    // Runs as the extra write of the new run, which supplies its uid. It refers to the parameters
    // of Start, so it must not be kept beyond this call.
    const auto store = [&](Connection& connection, const std::string& uid) {
        // Form and submission are stored as already finished, so nobody is asked. The answers also
        // stand in the form's own row: a filled submitData is how CopyStart and FindSender
        // recognise the form that has started a run.
        FormInst start{.workflowId = link.workflowId,
                       .executionUid = uid,
                       .project = link.project,
                       .nodeId = link.nodeId,
                       .status = std::string(FormInst::kDone),
                       .name = form.name,
                       .submitData = answers,
                       .jsonStr = form.jsonStr};
        start.uid = UidOf(start);
        // Insert fills in the id, which the submission below refers to.
        connection.Insert(start);
        Operation submission{.executionUid = uid,
                             .nodeId = link.nodeId,
                             .formInstId = start.id,
                             .user = user,
                             .project = link.project,
                             .name = form.name,
                             .submitData = answers,
                             .status = Operation::kSubmitted};
        connection.Insert(submission);
    };
    return runs_.CreateExecution({.kind = runs::StartKind::Outside,
                                  .workflow = {.id = link.workflowId},
                                  .data = answers,
                                  .byStranger = by_stranger,
                                  .begunBy = user,
                                  .extraWrite = store});
}

// Does nothing for a run that wasn't started by a form.
void FormTasks::CopyStart(Connection& connection, const std::string& from_uid, const std::string& to_uid) {
    auto start = connection.Find<FormInst>("where execution_uid=? and submit_data<>''", from_uid);
    if (!start) return;
    // Has to be read while start->id is still that of the old form; the next lines turn the object
    // into a new row.
    auto submissions = Submissions(connection, start->id);
    start->id = 0;
    start->executionUid = to_uid;
    // Computed after executionUid has changed, since the uid depends on it.
    start->uid = UidOf(*start);
    connection.Insert(*start);
    for (Operation& submission : submissions) {
        submission.id = 0;
        submission.executionUid = to_uid;
        submission.formInstId = start->id;
        connection.Insert(submission);
    }
}

// The form goes in first, because each task needs its id. Whatever `asked` says about run, node,
// form, user, project and name is overwritten; its other fields reach every task unchanged.
void FormTasks::Ask(Connection& connection, FormInst form, const Operation& asked,
                    const std::vector<std::string>& people, const std::function<void(const Operation&)>& notify) {
    form.uid = UidOf(form);
    connection.Insert(form);
    for (const std::string& user : people) {
        Operation task = asked;
        task.executionUid = form.executionUid;
        task.nodeId = form.nodeId;
        task.formInstId = form.id;
        task.user = user;
        task.project = form.project;
        task.name = form.name;
        connection.Insert(task);
        // Called only after the insert, as the link from PageOf contains the task's id. The
        // transaction is still open at this point, so it may yet be rolled back.
        notify(task);
    }
}

// A form that is already done keeps its status, because only kTodo turns into kStop. Submitted
// tasks stay as they are too; just the open ones become kCancelled.
void FormTasks::Cancel(Connection& connection, const runs::InstanceKey& key) {
    const auto form = FindForm(connection, key);
    if (!form) return;
    connection.Update<FormInst>("status=? where id=? and status=?", FormInst::kStop, form->id, FormInst::kTodo);
    CloseOpen(connection, *form, Operation::kCancelled);
}

// Form and submissions are read in the same Read. The form is returned whatever its status, so the
// caller has to look at that to learn whether it is finished.
std::optional<SubmittedForm> FormTasks::GetFormInst(const runs::InstanceKey& key) {
    return databases_.OfProject(key.project).Read([&](Connection& connection) -> std::optional<SubmittedForm> {
        auto form = FindForm(connection, key);
        if (!form) return std::nullopt;
        auto submissions = Submissions(connection, form->id);
        return SubmittedForm{*std::move(form), std::move(submissions)};
    });
}

std::optional<Task> FormTasks::GetTask(const TaskOwner& owner, const std::string& execution_uid,
                                       const std::string& node_id, std::int64_t id) {
    const std::string silenced = accounts::GetSilencedProjects(databases_, owner.user);
    const auto find = [&](Connection& connection) -> std::optional<Task> {
        // An id of 0 switches the id filter off. If task 5 is open and task 7 submitted, 0 finds
        // 5, since open ones sort first; once both are closed it finds 7, the newer one. An id of
        // 7 finds 7 in either case.
        auto task = connection.Find<Operation>(kOwned +
                                                   " and execution_uid=? and node_id=? and (?=0 or id=?) "
                                                   "order by case when status=0 then 0 else 1 end, id desc limit 1",
                                               owner.user, owner.project, owner.project, silenced, execution_uid,
                                               node_id, id, id);
        return task ? WithForm(connection, *std::move(task)) : std::nullopt;
    };
    // The run's uid doesn't tell its project, so the databases are tried in turn until one has the
    // task together with its form.
    for (storage::Database* database : databases_.All())
        if (auto found = database->Read(find)) return found;
    return std::nullopt;
}

// Gives "" if the run wasn't started by a form. The condition on submit_data keeps out forms that
// the run has handed out itself.
std::string FormTasks::FindSender(const std::string& project, const std::string& execution_uid) {
    return databases_.OfProject(project).Read([&](Connection& connection) {
        const auto sender = connection.Value<std::string>(
            "select o.user from form_inst_operation o join form_inst f on f.id=o.form_inst_id "
            "where f.execution_uid=? and f.submit_data<>''",
            execution_uid);
        return sender.value_or("");
    });
}

// Ends one task in a single transaction, for a submission as well as for a deleted account. False
// means that the run takes no signal for this node or that the task was no longer open.
bool FormTasks::Close(const Task& task, std::int64_t status, const std::string& answers) {
    const FormInst& form = task.form;
    const auto close = [&](Connection& connection) {
        if (!runs_.Signal(connection, {form.project, form.executionUid, form.nodeId, form.index, form.loopIndex}))
            return false;
        // The status in the condition settles a race: of two submissions of the same task, the
        // second finds no open row and its answers are not stored.
        if (connection.Update<Operation>("submit_data=?, status=? where id=? and status=?", answers, status,
                                         task.own.id, Operation::kOpen) == 0)
            return false;
        accounts::Messages::SetTaskRead(connection, task.own.user, PageOf(task.own));
        // Only a real submission makes the other tasks needless. When an account is deleted, the
        // remaining people must still answer.
        if (form.anyone && status == Operation::kSubmitted) CloseOpen(connection, form, Operation::kNotNeeded);
        // Counted after the steps above, so it sees their effect. With three people who must all
        // answer, the counts are 2, 1 and 0, and the third submission finishes the form; with
        // `anyone` the first one already gets 0. The condition on kTodo keeps a stopped form
        // stopped.
        if (connection.Count<Operation>("where form_inst_id=? and status=?", form.id, Operation::kOpen) == 0)
            connection.Update<FormInst>("status=? where id=? and status=?", FormInst::kDone, form.id, FormInst::kTodo);
        return true;
    };
    return databases_.OfProject(form.project).Write(close, runs::kRunIsolation);
}

// Without a status, `!status` is true and lets every row pass; the 0 that is then bound has no
// effect, though by itself it would mean kOpen. The keyword is looked for in both names, as
// TitleOf shows both.
accounts::Page<Operation> FormTasks::GetFormInstOperationList(const TaskOwner& owner, const std::string& keyword,
                                                              std::optional<std::int64_t> status, std::int64_t limit,
                                                              std::int64_t offset) {
    return accounts::PageOfAll<Operation>(
        databases_,
        kOwned +
            " and (lower(name) like lower(?) escape '!' or lower(form_name) like lower(?) escape '!') and "
            "(? or status=?)",
        limit, offset, owner.user, owner.project, owner.project, accounts::GetSilencedProjects(databases_, owner.user),
        storage::Containing(keyword), storage::Containing(keyword), !status, status.value_or(0));
}

// Counts forms of any status, so finished and stopped ones are found as well.
bool FormTasks::HasForm(const std::string& execution_uid, const std::string& node_id) {
    for (storage::Database* database : databases_.All())
        if (database->Read([&](Connection& connection) {
                return connection.Count<FormInst>("where execution_uid=? and node_id=?", execution_uid, node_id) > 0;
            }))
            return true;
    return false;
}

std::optional<FormInst> FormTasks::GetLatestUnSubmitFormInstByWorkflowId(const std::string& project,
                                                                         std::int64_t workflow_id,
                                                                         const std::string& node_id) {
    return databases_.OfProject(project).Read([&](Connection& connection) {
        return connection.Find<FormInst>("where workflow_id=? and node_id=? and status=? order by id desc limit 1",
                                         workflow_id, node_id, FormInst::kTodo);
    });
}

// Tasks lie in each project's database but accounts in the main one, so the names are collected
// first and then looked up one by one. Only people with open tasks matter here, for only those can
// hold up a run.
void FormTasks::WithdrawDeletedUsers() {
    accounts::OnEach(databases_, [&](storage::Database& database) {
        const auto asked = database.Read([](Connection& connection) {
            return connection.List<std::string>("select distinct user from form_inst_operation where status=?",
                                                Operation::kOpen);
        });
        for (const std::string& user : asked) {
            const bool exists = databases_.Main().Read(
                [&](Connection& connection) { return connection.Count<accounts::User>("where name=?", user) > 0; });
            if (!exists) ForgetUser(database, user);
        }
    });
}

void FormTasks::ForgetUser(const std::string& name) {
    accounts::OnEach(databases_, [&](storage::Database& database) { ForgetUser(database, name); });
}

// What was submitted stays with its run.
void FormTasks::ForgetUser(storage::Database& database, const std::string& name) {
    // The tasks are collected before any is closed, because Close opens a write transaction of its
    // own for each. One that somebody closes in the meantime is simply refused there.
    const auto tasks = database.Read([&](Connection& connection) {
        return connection.Select<Operation>("where user=? and status=?", name, Operation::kOpen);
    });
    for (const Operation& own : tasks)
        if (const auto task = database.Read([&](Connection& connection) { return WithForm(connection, own); }))
            Close(*task, Operation::kNotNeeded, "");
    // Marks the submitted tasks too. kOwned leaves marked rows out, so a later account with the
    // same name doesn't inherit them.
    database.Write([&](Connection& connection) {
        connection.Execute("update form_inst_operation set user_is_gone=1 where user=? and user_is_gone=0", name);
    });
    accounts::ReplaceAsker(databases_, database, "form_inst_operation", "workflow_user", name);
}

// Both tables hold the run's uid, so tasks can be deleted without looking up their forms. It uses
// the caller's connection and thus belongs to the caller's transaction.
void FormTasks::ForgetRuns(Connection& connection, std::span<const storage::Bound> uids) {
    for (const std::string table : {"form_inst", "form_inst_operation"})
        connection.Change("delete from " + table + " where execution_uid " + runs::In(uids.size()), uids);
}

}  // namespace workspace
