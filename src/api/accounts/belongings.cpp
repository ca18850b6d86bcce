/*
 * Answers what would go with an account and what others would get of it, without changing
 * anything. The one route checks the caller's right, finds the account by its number, then walks
 * through its projects and adds up what each holds in workflows, runs, tables, knowledge, forms,
 * credentials and files. On the way it collects the projects that have other members. A last
 * query, over the projects of other people, finds the owners in whose projects the account has
 * workflows.
 */
#include "api/accounts/belongings.h"

#include "accounts/accounts.h"
#include "accounts/credentials/credentials.h"
#include "accounts/projects/projects.h"
#include "accounts/users.h"
#include "ai/knowledge/knowledge_bases.h"
#include "api/accounts/account.h"
#include "api/frame/routes.h"
#include "runs/history/run_counts.h"
#include "workflows/workflow.h"
#include "workspace/data_tables/data_tables.h"
#include "workspace/forms/forms.h"

namespace api {
namespace {

struct AccountId {
    std::int64_t id = 0;
};
BOOST_DESCRIBE_STRUCT(AccountId, (), (id))

// Of all projects that belong to the account.
struct Counts {
    std::int64_t workflows = 0;
    std::int64_t runs = 0;
    std::int64_t dataTables = 0;
    std::int64_t knowledge = 0;
    std::int64_t forms = 0;
    std::int64_t credentials = 0;
    std::int64_t files = 0;
};
BOOST_DESCRIBE_STRUCT(Counts, (), (workflows, runs, dataTables, knowledge, forms, credentials, files))

struct SharedProject : accounts::ProjectTitle {
    std::vector<std::string> members;  // but for the owner
};
BOOST_DESCRIBE_STRUCT(SharedProject, (accounts::ProjectTitle), (members))

struct Belongings {
    Counts counts;
    std::vector<SharedProject> shared;
    std::vector<std::string> heirs;  // the owners of other projects who get workflows there
};
BOOST_DESCRIBE_STRUCT(Belongings, (), (counts, shared, heirs))

}  // namespace

void BelongingsApi::Register(Routes& routes) {
    routes.Post("/user/belongings", [this](const Caller& caller, const AccountId& request) {
        accounts::Accounts& accounts = services_.accounts;
        // Comes before the look-up, so a caller without the right gets the same refusal whether or
        // not the number exists.
        if (!MayDeleteAccounts(services_.settings, accounts.users, caller.user))
            throw caller.Refusal(base::codes::kPermissionDenied, "notice_permission_deny");
        const auto user = accounts.users.GetUserById(request.id);
        if (!user) throw base::Error(base::codes::kNotExist);

        Belongings all;
        for (const accounts::Project& project : accounts.projects.GetProjectsOf(user->name)) {
            const std::string& uuid = project.uuid;
            all.counts.workflows += services_.databases.Main().Read([&](storage::Connection& connection) {
                return connection.Count<workflows::Workflow>("where project=?", uuid);
            });
            all.counts.runs += services_.runs.CountStored(uuid).Total();
            // Only the total is taken from this list and the three after it.
            all.counts.dataTables += services_.dataTables.GetDataTableList(uuid, "", 1, 0).total;
            all.counts.knowledge += services_.knowledge.GetKnowledgeList(uuid, "", 1, 0).total;
            all.counts.forms += services_.forms.GetFormList(uuid, "", 1, 0).total;
            all.counts.credentials += accounts.credentials.GetCreditList(uuid, 1, 0, "", {}).total;
            all.counts.files += project.fileCount;
            // The owner is left out, so a project nobody else belongs to is counted above but not
            // listed as shared.
            auto members = accounts.projects.GetProjectMembersWithoutCreator(uuid, user->name);
            if (!members.empty()) all.shared.push_back({accounts::Projects::TitleOf(project), std::move(members)});
        }
        // Three workflows of the account in a project of "ann" give "ann" once. The account's own
        // projects drop out, because there both users are equal.
        all.heirs = services_.databases.Main().Read([&](storage::Connection& connection) {
            return connection.List<std::string>(
                "select distinct p.`user` from workflow w join project p on p.uuid=w.project "
                "where w.`user`=? and p.`user`<>w.`user` order by p.`user`",
                user->name);
        });
        return Ok(all);
    });
}

}  // namespace api
