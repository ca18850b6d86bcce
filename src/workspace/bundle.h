/*
 * Holds the workspace services as public references, for other parts of the server to use, while a
 * private owner keeps the objects themselves and a second one keeps the jobs that Start() adds and
 * Stop() clears.
 */
#pragma once

#include <filesystem>

#include "base/owner.h"

namespace accounts {
class DataOwners;
struct Accounts;
}  // namespace accounts
namespace config {
class Catalogues;
struct CmdFlag;
}  // namespace config
namespace http {
class Client;
}
namespace runs {
struct Bundle;
}
namespace scripts {
struct Bundle;
}
namespace state {
struct Bundle;
}
namespace storage {
class Databases;
}
namespace workflows {
struct Bundle;
}

namespace workspace {

class AbsentPeople;
class DataTables;
class Approvals;
class CloudFunctions;
class Deployments;
class EmailApprovalPages;
class EmailApprovals;
class ProjectFiles;
class RunFiles;
class FormLinks;
class FormTasks;
class Forms;
class HostKeys;
class NamedFiles;
class SnippetUses;
class Snippets;
class Uploads;
class Views;
class VoiceAssistant;

// The services for what projects keep in the server's folder.
struct Bundle {
private:
    // Must stay the first member: the references below are initialised from what it makes, and as
    // members are destroyed in reverse order, it outlives everything else here.
    base::Owner services_;

public:
    Bundle(storage::Databases& databases, state::Bundle& state, accounts::Accounts& accounts, scripts::Bundle& scripts,
           workflows::Bundle& workflows, runs::Bundle& runs, http::Client& client, const config::Catalogues& catalogues,
           const config::CmdFlag& settings, const std::filesystem::path& folder);

    void Start();
    // Waits for running jobs.
    void Stop();

    // The order of these references is the order in which the services are made. A service must
    // stand below those that its constructor takes, whatever the order in the initialiser list.
    Approvals& approvals;
    Forms& forms;
    FormLinks& formLinks;
    FormTasks& formTasks;
    SnippetUses& snippetUses;
    Snippets& snippets;
    DataTables& dataTables;
    EmailApprovals& emailApprovals;
    Views& views;
    EmailApprovalPages& emailApprovalPages;
    ProjectFiles& files;
    NamedFiles& namedFiles;
    Uploads& uploads;
    CloudFunctions& cloudFunctions;
    Deployments& deployments;
    HostKeys& hostKeys;
    RunFiles& runFiles;
    VoiceAssistant& voiceAssistant;
    AbsentPeople& absentPeople;

private:
    // What was deleted while something else kept others from forgetting it.
    void ForgetDeleted(const std::stop_token& stop);

    storage::Databases& databases_;
    accounts::DataOwners& data_;
    state::Bundle& state_;
    const config::CmdFlag& settings_;
    // Stays last, so that it is destroyed first: the jobs capture the bundle and use its services.
    base::Owner jobs_;
};

}  // namespace workspace
