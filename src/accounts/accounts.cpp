/*
 * Makes the services for users and projects, each of them once, and runs their recurring work.
 * Later services take references to earlier ones, so the order in which they are made matters.
 * Seed writes the first data, Start refreshes the rate limits and sets up the jobs, and Stop
 * clears the jobs. The jobs reach the services through `this`, so they must have ended before the
 * services go.
 */
#include "accounts/accounts.h"

#include "accounts/credentials/credentials.h"
#include "accounts/data_owners.h"
#include "accounts/languages.h"
#include "accounts/messages/messages.h"
#include "accounts/projects/api_keys.h"
#include "accounts/projects/configs.h"
#include "accounts/projects/env_vars.h"
#include "accounts/projects/members_at_work.h"
#include "accounts/projects/projects.h"
#include "accounts/projects/usage.h"
#include "accounts/rate_limits.h"
#include "accounts/roles/menus.h"
#include "accounts/roles/roles.h"
#include "accounts/sign_in.h"
#include "accounts/users.h"
#include "base/workers.h"
#include "config/settings.h"
#include "state/bundle.h"
#include "state/duty.h"

namespace accounts {

using namespace std::chrono_literals;

// Members are initialized in the order of the header, whatever the order here. There services_ has
// to stand before all that it makes, apiKeys before projects, and projects and dataOwners before
// users.
Accounts::Accounts(storage::Databases& databases, state::Bundle& state, const config::CmdFlag& flag)
    : dataOwners(services_.Make<DataOwners>(databases, *state.locks)),
      apiKeys(services_.Make<ApiKeys>(databases, flag)),
      projects(services_.Make<Projects>(databases, apiKeys)),
      membersAtWork(services_.Make<MembersAtWork>(projects, *state.broadcast)),
      users(services_.Make<Users>(databases, projects, dataOwners, flag)),
      signIn(services_.Make<SignIn>(users, *state.cache)),
      roles(services_.Make<Roles>(databases)),
      menus(services_.Make<Menus>(databases)),
      languages(services_.Make<Languages>(databases, *state.cache)),
      messages(services_.Make<Messages>(databases, *state.cache)),
      rateLimits(services_.Make<RateLimits>(databases)),
      usage(services_.Make<Usage>(databases, *state.cache)),
      envVars(services_.Make<EnvVars>(databases, state)),
      configs(services_.Make<Configs>(databases)),
      credentials(services_.Make<Credentials>(databases, *state.locks, flag)),
      state_(state),
      flag_(flag) {
    // Has to wait for the body, as messages is made after dataOwners.
    dataOwners.Add(messages);
}

void Accounts::Seed() {
    if (!flag_.HasSchedulingRole()) return;
    users.InitAdministratorPwd();
    menus.InitRBACData();
}

void Accounts::Start() {
    // Called directly too, so that the limits have been refreshed when Start returns, whenever the
    // task first runs.
    rateLimits.RefreshRateLimiter();
    jobs_.Make<base::PeriodicTask>("refresh rate limits", 3min,
                                   [this](std::stop_token) { rateLimits.RefreshRateLimiter(); });
    jobs_.Make<base::PeriodicTask>("end what former members have at work", 3s,
                                   [this](std::stop_token) { membersAtWork.CheckHere(); });
    jobs_.Make<base::PeriodicTask>("remove files of deleted projects", 15s,
                                   [this](std::stop_token) { dataOwners.ForgetHere(); });
    // The tasks above run in each process that is started, the one below only with the scheduling
    // role. It also gets the locks, and hands its stop token on to the update.
    if (!flag_.HasSchedulingRole()) return;
    jobs_.Make<state::Duty>(*state_.locks, "UpdateFileAndSnippetInfoMng", 30s,
                            [this](std::stop_token stop) { usage.UpdateFileAndSnippetInfoMng(stop); });
}

}  // namespace accounts
