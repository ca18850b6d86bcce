#pragma once

#include <chrono>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "accounts/projects/api_keys.h"
#include "accounts/projects/project.h"
#include "base/ttl_cache.h"
#include "storage/database.h"

namespace accounts {

inline constexpr std::string_view kPersonalProject = "Personal Project";

class Projects {
public:
    Projects(storage::Databases& databases, ApiKeys& keys) : databases_(databases), keys_(keys) {}

    // Makes the project, its owner's membership and its first API key together; returns the uuid.
    std::string CreateProject(std::string_view user, std::string_view name, bool is_default = false);
    // The same as a part of a larger transaction.
    std::string CreateProject(storage::Connection& connection, std::string_view user, std::string_view name,
                              bool is_default);
    // A part of the transaction that deletes their owner. Data stays, the projects' API keys are disabled.
    void DeleteProjectsOf(storage::Connection& connection, std::string_view user);
    void ModifyProjectName(std::string_view uuid, std::string_view name);

    std::optional<Project> GetProjectByUuid(std::string_view uuid);
    // Nothing unless `user` owns it.
    std::optional<Project> GetProjectByUuidAndUser(std::string_view uuid, std::string_view user);
    std::optional<Project> GetDefaultProject(std::string_view user);
    // All that the user belongs to, the personal one first.
    std::vector<Project> GetProjectList(std::string_view user);
    DisplayProject Display(const Project& project);

    // Mostly answered from memory. A text that names no project is its own owner.
    std::string GetProjectOwnerFromCache(const std::string& project);

    // Joining again changes nothing.
    void AddProjectMember(std::string_view uuid, std::string_view member, std::string_view permission);
    void AddProjectMember(storage::Connection& connection, std::string_view uuid, std::string_view member,
                          std::string_view permission);
    void DeleteProjectMember(std::string_view uuid, std::string_view member);
    std::vector<std::string> GetProjectMembers(std::string_view uuid);
    std::vector<std::string> GetProjectMembersWithoutCreator(std::string_view uuid, std::string_view creator);
    // With several rows the one that allows most.
    std::optional<ProjectMember> GetProjectMemberRow(std::string_view uuid, std::string_view member);

    struct Place {
        Project project;
        ProjectMember membership;
    };
    // Where a user works who names this project: there, or in the personal one when the text is "0" or names none.
    // Nothing when the user isn't a member.
    std::optional<Place> Enter(std::string_view uuid, std::string_view user);

private:
    storage::Databases& databases_;
    ApiKeys& keys_;
    base::TtlCache owners_{10'000, std::chrono::hours(24)};
    // Strangers choose these texts, so they get a small room of their own.
    base::TtlCache unknown_{1'000, std::chrono::seconds(10)};
};

}  // namespace accounts
