#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "storage/record.h"

namespace accounts {

// Owns workflows, credentials, files and agents. Everybody has one personal project and may belong to others.
struct Project {
    std::int64_t id = 0;
    std::string uuid;
    std::string user;        // the owner's name
    bool isDefault = false;  // the owner's personal project
    std::string name;
    // Use of the file space as last measured; sizes in KiB.
    std::int64_t fileCount = 0;
    double fileSize = 0;
    std::int64_t snippetCount = 0;
    double snippetSize = 0;
    base::Time createAt;
    base::Time updateAt;

    static storage::Layout Table();
};
BOOST_DESCRIBE_STRUCT(Project, (),
                      (id, uuid, user, isDefault, name, fileCount, fileSize, snippetCount, snippetSize, createAt,
                       updateAt))

inline constexpr std::string_view kPersonalProject = "Personal Project";

// What a member may do. "rw" is never stored: requests signed with an API key carry it.
namespace permissions {
inline constexpr std::string_view kOwner = "owner";
inline constexpr std::string_view kWrite = "write";
inline constexpr std::string_view kRead = "read";
inline constexpr std::string_view kSigned = "rw";

inline bool AllowWriting(std::string_view permission) {
    return permission == kOwner || permission == kWrite || permission == kSigned;
}
}  // namespace permissions

struct ProjectMember {
    std::int64_t id = 0;
    std::string projectUuid;
    std::string member;  // a user's name
    std::string permission;
    base::Time createAt;

    static storage::Layout Table();
};
BOOST_DESCRIBE_STRUCT(ProjectMember, (), (id, projectUuid, member, permission, createAt))

// Somebody whom its owner has removed from a project. Until he joins again, the project treats him as it treats a
// disabled account: its workflows neither ask nor obey him. Those who never were members may still be asked.
struct RemovedMember {
    std::int64_t id = 0;
    std::string projectUuid;
    std::string member;

    static storage::Layout Table();
};
BOOST_DESCRIBE_STRUCT(RemovedMember, (), (id, projectUuid, member))

// The condition on rows of what projects ask of a person. Its value are projects that may not, such as
// `GetSilencedProjects`. All uuids are equally long, so none is found within others.
inline constexpr std::string_view kMayAsk = "(project='' or instr(?, project)=0)";

// The condition on rows whose person isn't in their project any more, though there still is one. What others rely on
// passes to the project's owner then.
std::string HasLeft(std::string_view project_column, std::string_view user_column);

// The condition on rows of projects in which nobody can work any more: the account to which one belongs is disabled,
// and so are all others that may write there.
std::string IsDeserted(std::string_view project_column);

// What pages call a project.
struct ProjectTitle {
    std::string user;  // to whom it belongs
    std::string name;
    bool isUnnamed = false;          // a personal one whose name is still that of all others
    std::string disabledOwner = {};  // the same person, for whoever is asked something by a deserted project

    static constexpr std::string_view kJsonOptional[] = {"disabledOwner"};
};
BOOST_DESCRIBE_STRUCT(ProjectTitle, (), (user, name, isUnnamed, disabledOwner))

// A project as people see it.
struct DisplayProject {
    std::string uuid;
    std::string user;
    bool isDefault = false;
    std::string name;
    std::vector<std::string> members;  // without the owner
    std::vector<std::string> readers;  // those of them who may change nothing
    bool isDeserted = false;
    std::int64_t fileCount = 0;
    double fileSize = 0;
    std::int64_t snippetCount = 0;
    double snippetSize = 0;
    base::Time createAt;
    base::Time updateAt;
};
BOOST_DESCRIBE_STRUCT(DisplayProject, (),
                      (uuid, user, isDefault, name, members, readers, isDeserted, fileCount, fileSize, snippetCount,
                       snippetSize, createAt, updateAt))

}  // namespace accounts
