#pragma once

#include <chrono>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "accounts/projects/api_keys.h"
#include "accounts/projects/project.h"
#include "base/cache/ttl_cache.h"
#include "storage/database.h"

namespace accounts {

class Projects {
public:
    Projects(storage::Databases& databases, ApiKeys& keys) : databases_(databases), keys_(keys) {}

    // Makes the project, its owner's membership and its first API key together; returns the uuid.
    std::string CreateProject(std::string_view user, std::string_view name, bool is_default = false);
    // The same as a part of a larger transaction.
    std::string CreateProject(storage::Connection& connection, std::string_view user, std::string_view name,
                              bool is_default);
    // A part of the transaction that deletes their owner. Their API keys are disabled, and all else that they have
    // follows later (DataOwners::ForgetProjects).
    void DeleteProjectsOf(storage::Connection& connection, std::string_view user);
    void ModifyProjectName(std::string_view uuid, std::string_view name);

    std::optional<Project> GetProjectByUuid(std::string_view uuid);
    // Nothing unless `user` owns it.
    std::optional<Project> GetProjectByUuidAndUser(std::string_view uuid, std::string_view user);
    std::optional<Project> GetDefaultProject(std::string_view user);
    // Those that go with the account.
    std::vector<Project> GetProjectsOf(std::string_view user);
    // All that the user belongs to, the personal one first.
    std::vector<Project> GetProjectList(std::string_view user);
    DisplayProject Display(const Project& project);
    static ProjectTitle TitleOf(const Project& project);
    // Without names, if there is no such project.
    ProjectTitle GetTitle(std::string_view uuid);

    // Usually answered from the cache. An unknown project is returned unchanged as the owner.
    std::string GetProjectOwnerFromCache(const std::string& project);

    // Joining again changes nothing.
    void AddProjectMember(std::string_view uuid, std::string_view member, std::string_view permission);
    void AddProjectMember(storage::Connection& connection, std::string_view uuid, std::string_view member,
                          std::string_view permission);
    void DeleteProjectMember(std::string_view uuid, std::string_view member);
    // See RemovedMember.
    bool HasRemoved(std::string_view uuid, std::string_view member);
    std::vector<std::string> GetProjectMembers(std::string_view uuid);
    std::vector<std::string> GetProjectMembersWithoutCreator(std::string_view uuid, std::string_view creator);
    // The members who may change nothing.
    std::vector<std::string> GetReaders(std::string_view uuid);
    // If the user has several rows, returns the one with the most rights.
    std::optional<ProjectMember> GetProjectMemberRow(std::string_view uuid, std::string_view member);
    // The same for whoever wants to have work done in the project: nothing once the account is disabled.
    std::optional<ProjectMember> GetActiveMember(std::string_view uuid, std::string_view member);
    // Whether somebody who may write in the project has this id at Telegram, by what his account says.
    bool HasWriterOnTelegram(std::string_view uuid, std::string_view telegram_id);
    // For whom the workflows of this author work: for the author, while that is an enabled member who may write, and
    // else for the one to whom the project belongs. "" when there is no such project.
    std::string WorksAs(std::string_view uuid, std::string_view author);
    // Who can change these workflows: the same person, or while that one is disabled, all others who may write there.
    // Nobody in a deserted project.
    std::vector<std::string> WhoCanMend(std::string_view uuid, std::string_view author);

    struct Place {
        Project project;
        ProjectMember membership;
    };
    // Resolves the project that a user's request names; "0" or an unknown uuid means the personal project. Nothing when
    // the user isn't a member, or the project was deleted.
    std::optional<Place> Enter(std::string_view uuid, std::string_view user);

private:
    storage::Databases& databases_;
    ApiKeys& keys_;
    base::TtlCache owners_{10'000, std::chrono::hours(24)};
    // Unknown project ids come from unauthenticated callers, so they get a small cache of their own.
    base::TtlCache unknown_{1'000, std::chrono::seconds(10)};
};

// See the condition of the same name.
bool IsDeserted(storage::Databases& databases, std::string_view project);

// The projects that have removed this person, separated by blanks.
std::string GetProjectsWithout(storage::Databases& databases, std::string_view removed);
// Those that may not ask this person for anything: these, and deserted ones of which he is no member.
std::string GetSilencedProjects(storage::Databases& databases, std::string_view person);

// What a workflow has asked in the name of somebody who has gone, it asks in that of the one to whom the project
// belongs: else it would seem to come from whoever gets the name next. The column of the table tells who asks.
void ReplaceAsker(storage::Databases& databases, storage::Database& database, std::string_view table,
                  std::string_view column, std::string_view gone);

}  // namespace accounts
