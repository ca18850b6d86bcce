/*
 * Puts the workspace services together, introduces them to the parts that call them back, and runs
 * their background work. The constructor makes the services and then binds several of them to the
 * workflow saver, to the runs and to the registry of data owners. Start() launches deployments
 * and, in a process with the scheduling role, the periodic jobs; Stop() ends both.
 * ForgetDeleted(), one of those jobs, works through the same registry that the constructor filled.
 */
#include "workspace/bundle.h"

#include "accounts/accounts.h"
#include "accounts/data_owners.h"
#include "base/workers.h"
#include "config/settings.h"
#include "runs/bundle.h"
#include "runs/runs.h"
#include "scripts/bundle.h"
#include "state/bundle.h"
#include "state/duty.h"
#include "workflows/bundle.h"
#include "workflows/workflow_saver.h"
#include "workspace/absent_people.h"
#include "workspace/approvals/approvals.h"
#include "workspace/data_tables/data_tables.h"
#include "workspace/email_approvals/email_approval_pages.h"
#include "workspace/email_approvals/email_approvals.h"
#include "workspace/files/named_files.h"
#include "workspace/files/project_files.h"
#include "workspace/files/run_files.h"
#include "workspace/files/uploads.h"
#include "workspace/forms/form_links.h"
#include "workspace/forms/form_tasks.h"
#include "workspace/forms/forms.h"
#include "workspace/host_keys.h"
#include "workspace/lost_runs.h"
#include "workspace/serverless/cloud_functions.h"
#include "workspace/serverless/deployments.h"
#include "workspace/snippet_uses.h"
#include "workspace/snippets.h"
#include "workspace/views/views.h"
#include "workspace/voice/voice_assistant.h"

namespace workspace {

using namespace std::chrono_literals;

// Members are initialised in the order of their declaration, and several services take earlier
// ones: `snippets` needs `snippetUses`, `namedFiles` and `uploads` need `files`, `deployments`
// needs `snippets` and `cloudFunctions`. Data tables also get the databases and locks in a
// cluster, or when the main database already has shared ones, so a server that leaves the cluster
// keeps using those.
Bundle::Bundle(storage::Databases& databases, state::Bundle& state, accounts::Accounts& accounts,
               scripts::Bundle& scripts, workflows::Bundle& workflows, runs::Bundle& runs, http::Client& client,
               const config::Catalogues& catalogues, const config::CmdFlag& settings,
               const std::filesystem::path& folder)
    : approvals(services_.Make<Approvals>(databases, accounts.users, runs.live)),
      forms(services_.Make<Forms>(databases)),
      formLinks(services_.Make<FormLinks>(forms)),
      formTasks(services_.Make<FormTasks>(databases, runs.live)),
      snippetUses(services_.Make<SnippetUses>(databases)),
      snippets(services_.Make<Snippets>(databases, *state.locks, snippetUses, folder)),
      dataTables(settings.IsCluster() || DataTables::HasShared(databases.Main())
                     ? services_.Make<DataTables>(folder / "data_tables.db", databases, *state.locks)
                     : services_.Make<DataTables>(folder / "data_tables.db")),
      emailApprovals(services_.Make<EmailApprovals>(databases, runs.live)),
      views(services_.Make<Views>(folder / "views")),
      emailApprovalPages(services_.Make<EmailApprovalPages>(views, catalogues, settings)),
      files(services_.Make<ProjectFiles>(folder, *state.locks)),
      namedFiles(services_.Make<NamedFiles>(scripts.runner, files, settings.chatFileFolders)),
      uploads(services_.Make<Uploads>(databases, files)),
      cloudFunctions(services_.Make<CloudFunctions>(client, settings)),
      deployments(
          services_.Make<Deployments>(databases, *state.locks, workflows.store, snippets, cloudFunctions, folder)),
      hostKeys(services_.Make<HostKeys>(folder / "ssh_known_hosts", *state.locks)),
      runFiles(services_.Make<RunFiles>(databases, folder)),
      voiceAssistant(services_.Make<VoiceAssistant>(databases, settings)),
      absentPeople(services_.Make<AbsentPeople>(databases, accounts, catalogues, settings)),
      databases_(databases),
      data_(accounts.dataOwners),
      state_(state),
      settings_(settings) {
    // The saver existed before these services, so they are handed to it here rather than to its
    // constructor.
    workflows.saver.Bind(formLinks);
    workflows.saver.Bind(snippetUses);
    workflows.saver.Bind(deployments);
    // `deployments` takes `snippets` in its constructor, so the way back has to be a callback that
    // is set once both exist. It captures `this`: the bundle must stay at its address.
    snippets.Bind([this](std::int64_t workflow) { deployments.DeployLater(workflow); });
    workflows.saver.Bind(voiceAssistant);
    runs.owned.Observe(runFiles);
    // The element type is spelled out because pointers to different classes have no common type to
    // deduce. A new service that keeps data of users or runs has to join this list to be told when
    // they go.
    for (accounts::DataOwner* owner : std::initializer_list<accounts::DataOwner*>{
             &approvals, &formTasks, &emailApprovals, &absentPeople, &snippets, &dataTables, &files})
        accounts.dataOwners.Add(*owner);
}

void Bundle::Start() {
    deployments.Start();
    // A process that never uses a data table may still have some that the others look for.
    if (dataTables.AreShared()) dataTables.Open();
    // What stands above happens in every process, what follows only in those with the scheduling
    // role.
    if (!settings_.HasSchedulingRole()) return;
    // No duty: each process has a folder of its own into which people may drop files.
    jobs_.Make<base::PeriodicTask>(
        "sync snippets", 60s, [this](std::stop_token) { snippets.SyncCodeSnippet(); },
        base::PeriodicTask::FirstRun::AtOnce);
    // Unlike the snippet sync, this works on the databases, which processes may share; hence a
    // duty, which gets the locks and a name.
    jobs_.Make<state::Duty>(*state_.locks, "ForgetDeleted", 30s,
                            [this](const std::stop_token& stop) { ForgetDeleted(stop); });
    jobs_.Make<state::Duty>(*state_.locks, "RemoveOldRunFiles", 1h, [this](std::stop_token) { runFiles.RemoveOld(); });
}

// The jobs use the services through `this`, so they have to end while the services still exist.
void Bundle::Stop() {
    deployments.Stop();
    jobs_.Clear();
}

// Only the first step gets the stop token; the others aren't interrupted by it once the pass has
// reached them.
void Bundle::ForgetDeleted(const std::stop_token& stop) {
    ForgetLostRuns(databases_, data_, stop);
    data_.Retry();
    approvals.WithdrawDeletedUsers();
    formTasks.WithdrawDeletedUsers();
    absentPeople.Report();
}

}  // namespace workspace
