/*
 * Declares the class that connects the routes for forms with the stores of forms and tasks, with
 * the workflows and with the runs that ask.
 */
#pragma once

namespace accounts {
class Projects;
}
namespace config {
struct CmdFlag;
}
namespace workflows {
class Workflows;
}
namespace workspace {
class FormTasks;
class Forms;
struct Form;
struct FormWorkflowMap;
}  // namespace workspace

namespace api {

class AskingRuns;
struct Caller;
// Defined in forms.cpp; a declaration is enough here because the methods take these two by
// reference.
struct FormPlace;
struct FormSubmission;
struct Result;
class Routes;

// The forms of a project, and what people submit with them. Somebody's tasks are theirs whatever project is current.
class FormApi {
public:
    FormApi(const config::CmdFlag& settings, accounts::Projects& projects, workspace::Forms& forms,
            workspace::FormTasks& tasks, workflows::Workflows& workflows, const AskingRuns& runs)
        : settings_(settings), projects_(projects), forms_(forms), tasks_(tasks), workflows_(workflows), runs_(runs) {}

    void Register(Routes& routes);

private:
    void RegisterForms(Routes& routes);
    void RegisterTasks(Routes& routes);

    // Throws when the form is missing or belongs to another project, so the result can be used
    // unchecked.
    workspace::Form FindForm(const Caller& caller, const FormPlace& place);
    void CheckPlace(const Caller& caller, const FormPlace& place);
    // Answers with the executionUid of the run that it started.
    Result SubmitStart(const Caller& caller, const FormSubmission& request);
    Result SubmitTask(const Caller& caller, const FormSubmission& request);

    // These are references, so whatever is passed to the constructor must outlive this object.
    const config::CmdFlag& settings_;
    accounts::Projects& projects_;
    workspace::Forms& forms_;
    workspace::FormTasks& tasks_;
    workflows::Workflows& workflows_;
    const AskingRuns& runs_;
};

}  // namespace api
