#include "accounts/accounts.h"
#include "accounts/languages.h"
#include "config/catalogues.h"
#include "nodes/nodes.h"
#include "workspace/bundle.h"
#include "workspace/forms/form_tasks.h"

namespace nodes {
namespace {

// Begins a run that somebody started by submitting a form.
class FormTrigger final : public engine::BaseApp {
public:
    FormTrigger(const engine::NodeSetup& setup, const config::Catalogues& texts, accounts::Accounts& accounts,
                workspace::FormTasks& tasks)
        : BaseApp(setup), texts_(texts), accounts_(accounts), tasks_(tasks) {}

    engine::Outcome Run() override {
        if (const auto form = tasks_.GetFormInst(Key())) return Done(OutputOf(*form));
        const json::Value answers = TriggerData();
        if (!Execution().IsTest() && !answers.is_object())
            return Fail("nobody has submitted the form", base::Because("no_submission"));
        // A test, or a run that was started by hand: as if its starter had submitted these answers.
        return Done(OutputOf({.form = {.name = App().name, .createAt = base::Now()},
                              .submissions = {{.user = Execution().Record().executor,
                                               .submitData = json::Text(answers),
                                               .status = workspace::FormInstOperation::kSubmitted,
                                               .updateAt = base::Now()}}}));
    }

private:
    json::Object OutputOf(const workspace::SubmittedForm& form) const {
        return form.Output(texts_, accounts_.languages.GetLanguage(Execution().Record().user));
    }

    const config::Catalogues& texts_;
    accounts::Accounts& accounts_;
    workspace::FormTasks& tasks_;
};

}  // namespace

void AddFormTrigger(engine::Factory& factory, const Services& services) {
    factory.Add<FormTrigger>(std::string(workspace::kFormTrigger), services.catalogues, services.accounts,
                             services.workspace.formTasks);
}

}  // namespace nodes
