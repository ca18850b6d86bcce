/*
 * Answers the requests for designing forms and for filling them in. The routes for designs work
 * within the caller's current project, while those for tasks go by OwnerOf, thus by the user, and
 * by a project only for an API key. A submission either starts a workflow, in SubmitStart, or
 * answers a task of a run, in SubmitTask. Both pass the answers through AnswersOf, which checks
 * them against the form's document and brings them into the stored shape, and only then hand them
 * to tasks_.
 */
#include "api/workspace/forms.h"

#include "accounts/projects/projects.h"
#include "api/accounts/asking_runs.h"
#include "api/frame/paging.h"
#include "api/frame/routes.h"
#include "api/workspace/workflow_desc.h"
#include "base/json/sort_keys.h"
#include "base/reason.h"
#include "config/links.h"
#include "workflows/workflows.h"
#include "workspace/forms/form_data.h"
#include "workspace/forms/form_tasks.h"
#include "workspace/forms/forms.h"

namespace api {

// A form, and the node that shows it, if one is named.
struct FormPlace {
    std::string uid;
    std::int64_t workflowId = 0;
    // The id of the node: /form/inst fills the field of this name from the form's nodeId.
    std::string instId;
};
BOOST_DESCRIBE_STRUCT(FormPlace, (), (uid, workflowId, instId))

// The answers to a form that starts a workflow, or to a task of the run `executionUid`.
struct FormSubmission : FormPlace {
    std::string executionUid;
    // Read for a task only; a submission that starts a workflow ignores it.
    std::int64_t opId = 0;
    json::Value submitData;
};
BOOST_DESCRIBE_STRUCT(FormSubmission, (FormPlace), (executionUid, opId, submitData))

namespace {

using base::codes::kIllegalParams;
using base::codes::kInvalidParams;
using base::codes::kNotExist;
using base::codes::kPermissionDenied;
using workspace::Form;
using workspace::FormInstOperation;
using workspace::TaskOwner;

// From here on the types are private to this source. FormPlace and FormSubmission stay outside the
// unnamed namespace because the header declares them in `api`, and the two must be the same types.
struct FormUid {
    std::string uid;
};
BOOST_DESCRIBE_STRUCT(FormUid, (), (uid))

struct DesignedForm {
    // Adding, reading and updating a form all hand this shape to the versioning, so a version
    // concerns the uid, the name and the document, and not the dates or the owner.
    std::string uid;
    std::string name;
    std::string jsonStr;
};
BOOST_DESCRIBE_STRUCT(DesignedForm, (), (uid, name, jsonStr))

struct FormListRequest : Paging {
    std::string keyword;
};
BOOST_DESCRIBE_STRUCT(FormListRequest, (Paging), (keyword))

struct FormView {
    std::string uid;
    std::string user;
    std::string name;
    std::string jsonStr;
    base::Time createAt;
    base::Time updateAt;
    accounts::ProjectTitle project;
};
BOOST_DESCRIBE_STRUCT(FormView, (), (uid, user, name, jsonStr, createAt, updateAt, project))

struct FormDesc {
    std::string uid;
    std::string name;
    std::string url;
    base::Time createAt;
    base::Time updateAt;
};
BOOST_DESCRIBE_STRUCT(FormDesc, (), (uid, name, url, createAt, updateAt))

struct TaskListRequest : ListRequest {
    std::string status;
};
BOOST_DESCRIBE_STRUCT(TaskListRequest, (ListRequest), (status))

struct TaskDesc {
    std::int64_t id = 0;
    std::int64_t formInstId = 0;
    std::string name;
    std::string url;
    base::Time createAt;
    base::Time updateAt;
    std::string workflowUser;  // whose workflow asks
    accounts::ProjectTitle project;
    std::string formName;
    std::string workflowName;  // "" for the test of one that was never saved
    AskingRun run;

    static constexpr json::KeyName kJsonNames[] = {{"updateAt", "UpdateAt"}};
    static constexpr std::string_view kJsonOptional[] = {"formName", "run"};
};
BOOST_DESCRIBE_STRUCT(TaskDesc, (),
                      (id, formInstId, name, url, createAt, updateAt, workflowUser, project, formName, workflowName,
                       run))

struct TaskPlace {
    std::string executionUid;
    std::string instId;
    // Must be above 0; /form/inst answers anything else as a task that doesn't exist.
    std::int64_t opId = 0;
};
BOOST_DESCRIBE_STRUCT(TaskPlace, (), (executionUid, instId, opId))

struct TaskView {
    std::string executionUid;
    std::string instId;
    std::string uid;
    std::string submitter;
    std::string name;
    std::string status;
    std::string jsonStr;
    json::Value submitData;
    base::Time createAt;
    base::Time updateAt;
    std::string workflowUser;  // whose workflow asks
    accounts::ProjectTitle project;
    std::string formName;
    std::string workflowName;  // "" for the test of one that was never saved
    AskingRun run;

    static constexpr std::string_view kJsonOptional[] = {"formName", "run"};
};
BOOST_DESCRIBE_STRUCT(TaskView, (),
                      (executionUid, instId, uid, submitter, name, status, jsonStr, submitData, createAt, updateAt,
                       workflowUser, project, formName, workflowName, run))

DesignedForm DesignOf(const Form& form) { return {form.uid, form.name, form.jsonStr}; }

// Rounds down, towards the earlier second, so 10:20:30.9 becomes 10:20:30. Times sent by the form
// routes go through here, so that they carry no fractions.
base::Time WholeSeconds(base::Time time) { return std::chrono::floor<std::chrono::seconds>(time); }

// Earlier versions didn't note who asks.
std::string AskerOf(const FormInstOperation& task, const accounts::ProjectTitle& project) {
    // Without a noted asker, the user to whom the project belongs by its title is named instead.
    return task.workflowUser.empty() ? project.user : task.workflowUser;
}

// An API key sees only what belongs to its project.
TaskOwner OwnerOf(const Caller& caller) { return {caller.user, caller.byApiKey ? caller.project : ""}; }

// The answers as they are stored: "null" for none.
std::string AnswersOf(const Caller& caller, const std::string& document, json::Value answers) {
    // Null stands for a form sent without answers and is let through; a list, a text or a number
    // is refused before the document is consulted.
    if (!answers.is_null() && !answers.is_object()) throw caller.Refusal(kInvalidParams, "invalid_request_param");
    // Looks at the answers as they were sent. The blank dates go only afterwards, so the check
    // still sees them, and a complaint can name the field.
    if (const auto wrong = workspace::FindWrongAnswer(document, answers))
        throw base::Error(
            kIllegalParams,
            caller.Text(wrong->isMissing ? "notice_answer_missing" : "notice_answer_wrong", wrong->field));
    answers = workspace::WithoutBlankDates(document, std::move(answers));
    // With sorted keys the same answers give the same text in whatever order a client sent them:
    // {"b":1,"a":2} is stored as {"a":2,"b":1}.
    json::SortKeys(answers);
    return json::Text(answers, json::Escape::Html);
}

// Any other word, "" included, gives no status instead of an error, and the list is then asked for
// without one.
std::optional<std::int64_t> StatusOf(const std::string& word) {
    if (word == "todo") return FormInstOperation::kOpen;
    if (word == "done") return FormInstOperation::kSubmitted;
    return std::nullopt;
}

bool Admits(const std::string& members, const std::string& user) {
    // An empty list admits everybody. The added semicolons make whole names match: in "u12;u3" the
    // user "u1" isn't found, because ";u12;u3;" holds no ";u1;", while "u3" at the end is.
    return members.empty() || (";" + members + ";").find(";" + user + ";") != std::string::npos;
}

}  // namespace

void FormApi::Register(Routes& routes) {
    RegisterForms(routes);
    RegisterTasks(routes);
}

void FormApi::RegisterForms(Routes& routes) {
    routes.Post("/form/add", Right::Write, [this](const Caller& caller, const DesignedForm& request) {
        // A uid in the request is ignored; the one that AddForm gives out counts.
        const std::string uid = forms_.AddForm(
            {.name = request.name, .user = caller.user, .project = caller.project, .jsonStr = request.jsonStr});
        // The version is made from the new uid, as DesignOf will give it when the form is read
        // again. Made from `request`, it would hold whatever uid the client had sent.
        return Ok(WithVersion(FormUid{uid}, DesignedForm{uid, request.name, request.jsonStr}));
    });

    routes.Post("/form/update", Right::Write,
                [this](const Caller& caller, const DesignedForm& request, const VersionedSave& save) {
                    // Replace gets the new design and two callbacks, one that reads the present
                    // design and one that writes. The reading one also checks the project, so a
                    // form of another project is answered like one that doesn't exist.
                    return Ok(save.Replace(
                        "form/" + request.uid, request,
                        [&] {
                            const auto form = forms_.GetFormByUid(request.uid);
                            if (!form || form->project != caller.project) throw base::Error(kNotExist);
                            return DesignOf(*form);
                        },
                        [&] {
                            // UpdateForm reports false when it changed no form, which can happen
                            // although the form was there when it was read: somebody may have
                            // deleted it in between.
                            if (!forms_.UpdateForm(caller.project, request.uid, request.name, request.jsonStr))
                                throw base::Error(kNotExist);
                        }));
                });

    routes.Post("/form/get", Right::Read, [this](const Caller& caller, const FormPlace& request) {
        const Form form = FindForm(caller, request);
        // A form opened without a node is just shown as it was designed. With a workflow and a
        // node named, the caller must also be able to fill it in there at this moment.
        if (request.workflowId > 0 && !request.instId.empty()) CheckPlace(caller, request);
        return Ok(WithVersion(FormView{form.uid, form.user, form.name, form.jsonStr, WholeSeconds(form.createAt),
                                       WholeSeconds(form.updateAt), projects_.GetTitle(form.project)},
                              DesignOf(form)));
    });

    routes.Post("/form/list", Right::Read, [this](const Caller& caller, const FormListRequest& request) {
        const auto page = forms_.GetFormList(caller.project, request.keyword, request.limit, request.offset);
        std::vector<FormDesc> list;
        for (const Form& form : page.list)
            list.push_back({form.uid, form.name, config::PublicLink(settings_, "/#/editor?uid=" + form.uid),
                            WholeSeconds(form.createAt), WholeSeconds(form.updateAt)});
        return List(page.total, list);
    });

    routes.Post("/form/delete", Right::Write, [this](const Caller& caller, const FormUid& request) {
        WithErrorMessage([&] { forms_.DeleteForm(caller.project, request.uid); });
        return Ok();
    });

    routes.Post("/form/related_workflows", Right::Read, [this](const Caller& caller, const FormUid& request) {
        std::vector<WorkflowDesc> list;
        for (const auto& [id, name] : forms_.GetRelatedWorkflowForms(caller.project, request.uid))
            list.emplace_back(settings_, id, name);
        return Ok(json::Object{{"list", json::ToValue(list)}});
    });
}

void FormApi::RegisterTasks(Routes& routes) {
    // The right to read is enough here, since who may answer is decided further on, by the node's
    // members or by the owner of the task.
    routes.Post("/form/submit", Right::Read, [this](const Caller& caller, const FormSubmission& request) {
        if (!request.instId.empty()) {
            // Tested first, so a request that names a workflow and a form as well as an execution
            // starts a new run and doesn't answer a task. Both ways need the node.
            if (request.workflowId > 0 && !request.uid.empty()) return SubmitStart(caller, request);
            if (!request.executionUid.empty()) return SubmitTask(caller, request);
        }
        throw caller.Refusal(kInvalidParams, "invalid_request_param");
    });

    routes.Post("/form/list_inst", Right::Read, [this](const Caller& caller, const TaskListRequest& request) {
        const auto page = tasks_.GetFormInstOperationList(OwnerOf(caller), request.keyword, StatusOf(request.status),
                                                          request.Limit(), request.Offset());
        std::vector<TaskDesc> list;
        for (const FormInstOperation& task : page.list) {
            // Looked up for each task, because a person's list can span several projects.
            const accounts::ProjectTitle project = projects_.GetTitle(task.project);
            const AskingRun run = runs_.Find(caller, task.project, task.executionUid);
            list.push_back({task.id, task.formInstId, task.name, config::PublicLink(settings_, workspace::PageOf(task)),
                            WholeSeconds(task.createAt), WholeSeconds(task.updateAt), AskerOf(task, project), project,
                            task.formName, run.workflowName, run});
        }
        return List(page.total, list);
    });

    routes.Post("/form/inst", Right::Read, [this](const Caller& caller, const TaskPlace& request) {
        // Without a positive opId the store isn't asked at all, and the answer is kNotExist.
        const auto task = request.opId > 0
                              ? tasks_.GetTask(OwnerOf(caller), request.executionUid, request.instId, request.opId)
                              : std::nullopt;
        if (!task) throw base::Error(kNotExist);
        // `form` is the form as the run shows it, `own` the caller's part in it. The form can be
        // done while `own` was never submitted, so its status is read from `form`.
        const auto& [form, own] = *task;
        // Before a submission there is no text, which becomes {}. Stored answers of "null" are
        // parsed and go out as null, not as {}.
        json::Value answers = own.submitData.empty() ? json::Object() : json::Parse(own.submitData);
        const bool is_open = form.status == workspace::FormInst::kTodo;
        const accounts::ProjectTitle project = projects_.GetTitle(own.project);
        const AskingRun run = runs_.Find(caller, own.project, own.executionUid);
        // The order of the fields matters: initializers run from top to bottom, and jsonStr must
        // read `answers` before submitData moves them away. An open task shows the plain document,
        // a closed one the document with the answers filled in.
        return Ok(TaskView{.executionUid = form.executionUid,
                           .instId = form.nodeId,
                           .uid = form.uid,
                           .submitter = own.user,
                           .name = form.name,
                           .status = form.status,
                           .jsonStr = is_open ? form.jsonStr : workspace::WithAnswers(form.jsonStr, answers),
                           .submitData = std::move(answers),
                           .createAt = WholeSeconds(own.createAt),
                           .updateAt = WholeSeconds(own.updateAt),
                           .workflowUser = AskerOf(own, project),
                           .project = project,
                           .formName = own.formName,
                           .workflowName = run.workflowName,
                           .run = run});
    });
}

Form FormApi::FindForm(const Caller& caller, const FormPlace& place) {
    auto form = forms_.GetFormByUid(place.uid);
    // ThrowInvalid has to leave the function, as the next line uses the form. A missing form is an
    // invalid parameter, whereas one of another project is a matter of permission.
    if (!form) base::ThrowInvalid(caller.Text("invalid_request_param"), base::OnPages("error.not_exist"));
    if (form->project != caller.project) throw base::Error(kPermissionDenied);
    return *std::move(form);
}

// Whether the caller may fill in the form there now.
void FormApi::CheckPlace(const Caller& caller, const FormPlace& place) {
    // Comes first, so that a workflow of another project is refused before its nodes are looked
    // at.
    if (workflows_.GetWorkflowProjectById(place.workflowId) != caller.project) throw base::Error(kPermissionDenied);
    const auto link = forms_.GetFormWorkflowMap(place.workflowId, place.uid, place.instId);
    // A form that isn't tied to this node has no members and no state to test, so it may be shown.
    // SubmitStart is stricter and refuses it.
    if (!link) return;
    if (!Admits(link->members, caller.user)) throw caller.Refusal(kInvalidParams, "invalid_request_param");
    // A form that starts a workflow can be filled in while that workflow is enabled.
    if (link->template_ == workspace::kFormTrigger && !workflows_.IsWorkflowEnable(place.workflowId))
        throw base::Error("requestError.workflowNotEnabled");
    // A form within a workflow can be filled in while a run is waiting for it, which means that an
    // instance not yet submitted exists for this node.
    if (link->template_ == workspace::kFormTask &&
        !tasks_.GetLatestUnSubmitFormInstByWorkflowId(caller.project, place.workflowId, place.instId))
        throw base::Error(kNotExist);
}

Result FormApi::SubmitStart(const Caller& caller, const FormSubmission& request) {
    const Form form = FindForm(caller, request);
    // The link between workflow, form and node decides everything that follows: who may submit,
    // and whether this form starts a workflow at all. Without a link the submission is refused.
    const auto link = forms_.GetFormWorkflowMap(request.workflowId, request.uid, request.instId);
    if (link && !Admits(link->members, caller.user)) throw base::Error(kInvalidParams, "Invalid members");
    if (!link || link->template_ != workspace::kFormTrigger)
        throw base::Error(kInvalidParams, "Invalid form template type");
    // FindForm has checked the project of the form only, so the project of the workflow has to be
    // compared as well.
    const auto workflow = workflows_.GetWorkflow(request.workflowId);
    if (!workflow) throw base::Error(kNotExist);
    if (workflow->project != caller.project) throw base::Error(kPermissionDenied);
    if (!workflow->enabled) throw caller.Refusal(kInvalidParams, "notice_not_enable");
    // Checked last, so that messages about single answers go to callers who may submit the form,
    // and none goes out for a workflow that is disabled.
    const std::string answers = AnswersOf(caller, form.jsonStr, request.submitData);
    // A program may send what its own visitors have written.
    const bool by_member = caller.IsPerson() && caller.MayWrite();
    // What the caller states in byStranger wins. If it states nothing, a person who may write
    // counts as no stranger, while a program, or a person who may only read, counts as one.
    return Ok(json::Object{
        {"executionUid", tasks_.Start(*link, form, caller.user, answers, caller.byStranger.value_or(!by_member))}});
}

Result FormApi::SubmitTask(const Caller& caller, const FormSubmission& request) {
    // Used twice, since the state has to be read anew after a submission that failed: the copy
    // from before still says that the task is open.
    const auto find = [&] {
        return tasks_.GetTask(OwnerOf(caller), request.executionUid, request.instId, request.opId);
    };
    // Ends in an exception in both cases. If the form is done but this caller's part wasn't
    // submitted, the task was finished without them; otherwise they are told not to submit again.
    const auto refuse = [&](const workspace::Task& task) {
        const bool is_finished = task.form.status == workspace::FormInst::kDone;
        throw caller.Refusal(kInvalidParams, is_finished && task.own.status != FormInstOperation::kSubmitted
                                                 ? "notice_form_task_is_finished"
                                                 : "notice_do_not_submit_repeatedly");
    };
    const auto task = find();
    // GetTask finds nothing both for a form that doesn't exist and for one that was put to
    // somebody else. HasForm, which isn't given the caller, tells the two apart: the first is
    // kNotExist, the second an invalid submitter.
    if (!task && !tasks_.HasForm(request.executionUid, request.instId)) throw base::Error(kNotExist);
    if (!task) throw caller.Refusal(kInvalidParams, "notice_invalid_submitter");
    if (task->own.status != FormInstOperation::kOpen) refuse(*task);
    // Somebody else may have been quicker, or the run was stopped.
    if (!tasks_.Submit(*task, AnswersOf(caller, task->form.jsonStr, request.submitData))) refuse(find().value());
    return Ok();
}

}  // namespace api
