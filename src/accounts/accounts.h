#pragma once

#include "base/owner.h"

namespace config {
struct CmdFlag;
}
namespace state {
struct Bundle;
}
namespace storage {
class Databases;
}

namespace accounts {

class ApiKeys;
class Configs;
class Credentials;
class DataOwners;
class EnvVars;
class Languages;
class MembersAtWork;
class Menus;
class Messages;
class Projects;
class RateLimits;
class Roles;
class SignIn;
class Usage;
class Users;

// The services for users and their projects. Callers take the one or two classes that they use.
struct Accounts {
private:
    base::Owner services_;

public:
    Accounts(storage::Databases& databases, state::Bundle& state, const config::CmdFlag& flag);

    // Creates the built-in administrator and roles where they are missing. The settings must have their secrets.
    void Seed();

    void Start();
    // Waits for running jobs.
    void Stop() { jobs_.Clear(); }

    DataOwners& dataOwners;
    ApiKeys& apiKeys;
    Projects& projects;
    MembersAtWork& membersAtWork;
    Users& users;
    SignIn& signIn;
    Roles& roles;
    Menus& menus;
    Languages& languages;
    Messages& messages;
    RateLimits& rateLimits;
    Usage& usage;
    EnvVars& envVars;
    Configs& configs;
    Credentials& credentials;

private:
    state::Bundle& state_;
    const config::CmdFlag& flag_;
    base::Owner jobs_;
};

}  // namespace accounts
