#include "runs/bundle.h"

#include "accounts/accounts.h"
#include "accounts/data_owners.h"
#include "config/settings.h"
#include "runs/deleted_projects.h"
#include "runs/history/archive.h"
#include "runs/kept/local_variables.h"
#include "runs/kept/seen_data.h"
#include "runs/left_tests.h"
#include "runs/places/caller_places.h"
#include "runs/runs.h"
#include "state/bundle.h"
#include "workflows/bundle.h"

namespace runs {

Bundle::Bundle(storage::Databases& databases, state::Bundle& state, accounts::Accounts& accounts,
               workflows::Bundle& workflows, http::Client& client, const config::CmdFlag& settings,
               const std::filesystem::path& folder)
    : archive(services_.Make<Archive>(databases, accounts.dataOwners, state, workflows.definitions)),
      live(services_.Make<Runs>(databases, workflows.store, workflows.definitions, state, settings)),
      owned(live.Owned()),
      reader(live.Reader()),
      seenData(services_.Make<SeenData>(databases)),
      localVariables(services_.Make<LocalVariables>(databases)),
      deletedProjects(services_.Make<DeletedProjects>(databases, accounts.dataOwners, workflows.saver, live, owned)),
      leftTests(services_.Make<LeftTests>(databases, accounts.projects, live, owned)),
      callerPlaces(services_.Make<CallerPlaces>(client, state, settings.geoDatabaseUrl, folder)),
      settings_(settings) {
    archive.Watch(owned);
    accounts.dataOwners.Add(deletedProjects);
    accounts.dataOwners.Add(leftTests);
    accounts.dataOwners.Add(seenData);
}

void Bundle::Start() {
    live.Start();
    archive.Start(settings_.HasSchedulingRole());
    callerPlaces.Start();
}

void Bundle::Stop() { archive.duties.clear(); }

}  // namespace runs
