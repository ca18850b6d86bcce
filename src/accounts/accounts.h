#pragma once

#include "accounts/credentials/credentials.h"
#include "accounts/languages.h"
#include "accounts/projects/api_keys.h"
#include "accounts/projects/configs.h"
#include "accounts/projects/env_vars.h"
#include "accounts/projects/projects.h"
#include "accounts/projects/usage.h"
#include "accounts/rate_limits.h"
#include "accounts/roles/menus.h"
#include "accounts/roles/roles.h"
#include "accounts/sign_in.h"
#include "accounts/users.h"

namespace accounts {

// Everything of this folder, built in order. Callers take the one or two classes that they use.
struct Accounts {
    Accounts(storage::Databases& databases, state::Cache& cache, const config::CmdFlag& flag)
        : apiKeys(databases, flag),
          projects(databases, apiKeys),
          users(databases, projects, flag),
          signIn(users, cache),
          roles(databases),
          menus(databases),
          languages(databases, cache),
          rateLimits(databases),
          usage(databases, cache),
          envVars(databases, cache),
          configs(databases),
          credentials(databases, flag) {}

    ApiKeys apiKeys;
    Projects projects;
    Users users;
    SignIn signIn;
    Roles roles;
    Menus menus;
    Languages languages;
    RateLimits rateLimits;
    Usage usage;
    EnvVars envVars;
    Configs configs;
    Credentials credentials;
};

}  // namespace accounts
