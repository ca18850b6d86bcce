/*
 * Creates, finds and deletes projects, and decides who may enter them, work in them or be asked
 * something by them. Membership rows are the basis of access: the owner has one too, written
 * together with the project, and Enter admits nobody without one. Removing a member leaves a mark
 * in a second table, which silences the project towards that person until he is added again.
 * Whether an account is enabled is a separate question, which GetActiveMember and the conditions
 * for deserted projects answer. Methods that take a connection write as part of their caller's
 * change; their namesakes without one open a write of their own.
 */
#include "accounts/projects/projects.h"

#include <fmt/format.h>
#include <fmt/ranges.h>

#include <algorithm>

#include "accounts/data_owners.h"
#include "accounts/user.h"
#include "base/crypto/crypto.h"

namespace accounts {
namespace {

// Three letters, then seven letters or digits. It is no secret: membership decides about access.
std::string GenerateProjectUuid() {
    std::string uuid;
    while (uuid.size() < 3) {
        const std::string drawn = base::GetRandomStringLower(1);
        // Digits sort before letters, so a drawn "7" is dropped and a "k" is kept.
        if (drawn >= "a") uuid += drawn;
    }
    return uuid + base::GetRandomStringLower(7);
}

}  // namespace

// Both arguments are pasted into the SQL, so they have to be column names and never input. The
// first half leaves out rows whose project has been deleted.
std::string HasLeft(std::string_view project_column, std::string_view user_column) {
    return fmt::format(
        "{0} in (select uuid from project) and not exists "
        "(select 1 from project_member m where m.project_uuid={0} and m.member={1})",
        project_column, user_column);
}

// With a disabled owner, an enabled member who may write keeps the project from being deserted; an
// enabled reader doesn't. An owner whose account row is missing doesn't make it deserted, because
// the join then finds nothing. The column is pasted into the SQL and must not be input.
std::string IsDeserted(std::string_view project_column) {
    return fmt::format(
        "exists (select 1 from project p join `user` u on u.name=p.`user` where p.uuid={0} and u.enabled=0) and not "
        "exists (select 1 from project_member m join `user` u on u.name=m.member "
        "where m.project_uuid={0} and m.permission<>'{1}' and u.enabled=1)",
        project_column, permissions::kRead);
}

std::string Projects::CreateProject(std::string_view user, std::string_view name, bool is_default) {
    return databases_.Main().Write(
        [&](storage::Connection& connection) { return CreateProject(connection, user, name, is_default); });
}

std::string Projects::CreateProject(storage::Connection& connection, std::string_view user, std::string_view name,
                                    bool is_default) {
    Project project;
    // Draws again for as long as an existing project has the same uuid.
    do project.uuid = GenerateProjectUuid();
    while (connection.Count<Project>("where uuid=?", project.uuid) > 0);
    project.user = user;
    project.name = name;
    project.isDefault = is_default;
    connection.Insert(project);
    // Without this row the owner himself couldn't enter, since Enter asks for a membership and not
    // for ownership.
    AddProjectMember(connection, project.uuid, user, permissions::kOwner);
    keys_.CreateDefaultApiKey(connection, project.uuid, user);
    return project.uuid;
}

void Projects::DeleteProjectsOf(storage::Connection& connection, std::string_view user) {
    for (const Project& project : GetProjectsOf(user)) {
        // The keys stay as rows, but disabled and without a user, while memberships and marks of
        // removal are deleted.
        connection.Update<ApiKey>("enabled=?, `user`='' where project=?", false, project.uuid);
        connection.Delete<ProjectMember>("where project_uuid=?", project.uuid);
        connection.Delete<RemovedMember>("where project_uuid=?", project.uuid);
        connection.Delete<Project>("where id=?", project.id);
        // Keeps the uuid on record after the project's own row is gone.
        DeletedProject deleted{.uuid = project.uuid};
        connection.Insert(deleted);
    }
}

void Projects::ModifyProjectName(std::string_view uuid, std::string_view name) {
    databases_.Main().Write(
        [&](storage::Connection& connection) { connection.Update<Project>("name=? where uuid=?", name, uuid); });
}

std::optional<Project> Projects::GetProjectByUuid(std::string_view uuid) {
    return databases_.Main().Read(
        [&](storage::Connection& connection) { return connection.Find<Project>("where uuid=?", uuid); });
}

std::optional<Project> Projects::GetProjectByUuidAndUser(std::string_view uuid, std::string_view user) {
    return databases_.Main().Read([&](storage::Connection& connection) {
        return connection.Find<Project>("where uuid=? and `user`=?", uuid, user);
    });
}

std::optional<Project> Projects::GetDefaultProject(std::string_view user) {
    return databases_.Main().Read([&](storage::Connection& connection) {
        // Should there be several, the one with the lowest id counts.
        return connection.Find<Project>("where `user`=? and is_default=? order by id limit 1", user, true);
    });
}

std::vector<Project> Projects::GetProjectsOf(std::string_view user) {
    return databases_.Main().Read([&](storage::Connection& connection) {
        return connection.Select<Project>("where `user`=? order by id", user);
    });
}

std::vector<Project> Projects::GetProjectList(std::string_view user) {
    // Somebody else's personal project, which the user joined, is one of the others here.
    return databases_.Main().Read([&](storage::Connection& connection) {
        // The user's own personal project comes first, the rest by id. If 3 is his own and 1 is
        // somebody else's personal project, then 1, 2 and 3 are listed as 3, 1, 2.
        return connection.Select<Project>(
            "where uuid in (select project_uuid from project_member where member=?) "
            "order by case when is_default=1 and `user`=? then 0 else 1 end, id",
            user, user);
    });
}

// Makes three further reads for each project: its members, its readers and whether it is deserted.
DisplayProject Projects::Display(const Project& project) {
    return {.uuid = project.uuid,
            .user = project.user,
            .isDefault = project.isDefault,
            .name = project.name,
            .members = GetProjectMembersWithoutCreator(project.uuid, project.user),
            .readers = GetReaders(project.uuid),
            .isDeserted = IsDeserted(databases_, project.uuid),
            .fileCount = project.fileCount,
            .fileSize = project.fileSize,
            .snippetCount = project.snippetCount,
            .snippetSize = project.snippetSize,
            .createAt = project.createAt,
            .updateAt = project.updateAt};
}

ProjectTitle Projects::TitleOf(const Project& project) {
    // Both conditions are needed: a project that isn't personal counts as named even if it is
    // called "Personal Project".
    return {project.user, project.name, project.isDefault && project.name == kPersonalProject};
}

ProjectTitle Projects::GetTitle(std::string_view uuid) {
    // An unknown uuid gives an empty title, and the check for desertion below matches no row for
    // it.
    ProjectTitle title = TitleOf(GetProjectByUuid(uuid).value_or(Project()));
    if (IsDeserted(databases_, uuid)) title.disabledOwner = title.user;
    return title;
}

// "0" and a uuid that no project ever had lead to the user's personal project. A deleted project,
// or one in which the user has no membership, gives nothing.
std::optional<Projects::Place> Projects::Enter(std::string_view uuid, std::string_view user) {
    // One read for all: every request that names a project comes through here.
    return databases_.Main().Read([&](storage::Connection&) -> std::optional<Place> {
        auto project = uuid == "0" ? std::nullopt : GetProjectByUuid(uuid);
        // What was meant for a project that was deleted mustn't change the personal one.
        if (!project && uuid != "0" && keys_.HadProject(uuid)) return std::nullopt;
        if (!project) project = GetDefaultProject(user);
        if (!project) return std::nullopt;
        auto membership = GetProjectMemberRow(project->uuid, user);
        if (!membership) return std::nullopt;
        return Place{*std::move(project), *std::move(membership)};
    });
}

// Returns its argument unchanged when there is no such project. Such misses are kept in a cache of
// their own, so that repeated questions about them don't each reach the database.
std::string Projects::GetProjectOwnerFromCache(const std::string& project) {
    if (auto owner = owners_.Find(project)) return *std::move(owner);
    if (unknown_.Find(project)) return project;

    const auto found = GetProjectByUuid(project);
    if (!found) {
        unknown_.Keep(project, {});
        return project;
    }
    owners_.Keep(project, found->user);
    return found->user;
}

void Projects::AddProjectMember(std::string_view uuid, std::string_view member, std::string_view permission) {
    databases_.Main().Write(
        [&](storage::Connection& connection) { AddProjectMember(connection, uuid, member, permission); });
}

void Projects::AddProjectMember(storage::Connection& connection, std::string_view uuid, std::string_view member,
                                std::string_view permission) {
    // Comes before the check for an existing row, so that the mark of a former removal goes in
    // either case.
    connection.Delete<RemovedMember>("where project_uuid=? and member=?", uuid, member);
    // A member who is there already keeps his permission: adding a reader once more with "write"
    // changes nothing.
    if (connection.Count<ProjectMember>("where project_uuid=? and member=?", uuid, member) > 0) return;
    ProjectMember row;
    row.projectUuid = uuid;
    row.member = member;
    row.permission = permission;
    connection.Insert(row);
}

void Projects::DeleteProjectMember(std::string_view uuid, std::string_view member) {
    databases_.Main().Write([&](storage::Connection& connection) {
        // Only somebody who was a member gets the mark. Others may still be asked by the project,
        // and a second removal adds no second mark.
        if (connection.Delete<ProjectMember>("where project_uuid=? and member=?", uuid, member) == 0) return;
        RemovedMember removed{.projectUuid = std::string(uuid), .member = std::string(member)};
        connection.Insert(removed);
    });
}

bool Projects::HasRemoved(std::string_view uuid, std::string_view member) {
    return databases_.Main().Read([&](storage::Connection& connection) {
        return connection.Count<RemovedMember>("where project_uuid=? and member=?", uuid, member) > 0;
    });
}

bool IsDeserted(storage::Databases& databases, std::string_view project) {
    // The column has to be qualified. A bare uuid inside the subquery would mean that of its own
    // table p, and the condition would no longer depend on the outer row.
    static const std::string where = "where uuid=? and " + IsDeserted("project.uuid");
    return databases.Main().Read(
        [&](storage::Connection& connection) { return connection.Count<Project>(where, project) > 0; });
}

std::string GetProjectsWithout(storage::Databases& databases, std::string_view removed) {
    const auto projects = databases.Main().Read([&](storage::Connection& connection) {
        return connection.List<std::string>("select project_uuid from removed_member where member=?", removed);
    });
    // The uuids are separated by spaces, in the form that kMayAsk searches. Without any the result
    // is empty, and no project is found in it.
    return fmt::format("{}", fmt::join(projects, " "));
}

// Joins two groups: projects that removed this person, and deserted ones of which he isn't a
// member. A reader of a deserted project can therefore still be asked by it.
std::string GetSilencedProjects(storage::Databases& databases, std::string_view person) {
    static const std::string select =
        "select uuid from project where `user` in (select name from `user` where enabled=0) and "
        "uuid not in (select project_uuid from project_member where member=?) and " +
        IsDeserted("project.uuid");  // which takes longer than to find the few of disabled accounts
    const auto projects = databases.Main().Read(
        [&](storage::Connection& connection) { return connection.List<std::string>(select, person); });
    // A project may occur in both groups, which doesn't matter to a search for its uuid.
    return fmt::format("{} {}", GetProjectsWithout(databases, person), fmt::join(projects, " "));
}

// Passes what a person was asked to the owner of the project concerned, or to "" when that project
// is gone. The table may lie in another database than the projects, hence the loop over projects
// instead of one joined update. Table and column are pasted into the SQL and must not be input.
void ReplaceAsker(storage::Databases& databases, storage::Database& database, std::string_view table,
                  std::string_view column, std::string_view gone) {
    const auto projects = database.Read([&](storage::Connection& connection) {
        return connection.List<std::string>(fmt::format("select distinct project from {} where {}=?", table, column),
                                            gone);
    });
    for (const std::string& project : projects) {
        const auto owner = databases.Main().Read(
            [&](storage::Connection& connection) { return connection.Find<Project>("where uuid=?", project); });
        // Each project is a write of its own. After a failure halfway, another call finds just the
        // rows that still name this person.
        database.Write([&](storage::Connection& connection) {
            connection.Execute(fmt::format("update {0} set {1}=? where {1}=? and project=?", table, column),
                               owner ? owner->user : "", gone, project);
        });
    }
}

std::vector<std::string> Projects::GetProjectMembers(std::string_view uuid) {
    return databases_.Main().Read([&](storage::Connection& connection) {
        return connection.List<std::string>("select member from project_member where project_uuid=? order by id", uuid);
    });
}

std::vector<std::string> Projects::GetProjectMembersWithoutCreator(std::string_view uuid, std::string_view creator) {
    auto members = GetProjectMembers(uuid);
    std::erase(members, creator);
    return members;
}

std::vector<std::string> Projects::GetReaders(std::string_view uuid) {
    return databases_.Main().Read([&](storage::Connection& connection) {
        // A person can have several rows here. "owner" sorts before "read" and "write" after it,
        // so the minimum and the maximum are both "read" only if no row grants more.
        return connection.List<std::string>(
            "select member from project_member where project_uuid=? group by member "
            "having min(permission)=? and max(permission)=? order by min(id)",
            uuid, permissions::kRead, permissions::kRead);
    });
}

std::optional<ProjectMember> Projects::GetProjectMemberRow(std::string_view uuid, std::string_view member) {
    const auto rows = databases_.Main().Read([&](storage::Connection& connection) {
        return connection.Select<ProjectMember>("where project_uuid=? and member=?", uuid, member);
    });
    // With rows for "read" and "write", the ranks are 0 and 1 and the "write" row wins. An unknown
    // permission ranks like "read".
    const auto strongest = std::ranges::max_element(rows, {}, [](const ProjectMember& row) {
        return row.permission == permissions::kOwner ? 2 : row.permission == permissions::kWrite ? 1 : 0;
    });
    return strongest == rows.end() ? std::nullopt : std::optional(*strongest);
}

// A disabled account gives nothing, even though its membership row still exists.
std::optional<ProjectMember> Projects::GetActiveMember(std::string_view uuid, std::string_view member) {
    const bool is_enabled = databases_.Main().Read([&](storage::Connection& connection) {
        return connection.Count<User>("where name=? and enabled=?", member, true) > 0;
    });
    return is_enabled ? GetProjectMemberRow(uuid, member) : std::nullopt;
}

bool Projects::HasWriterOnTelegram(std::string_view uuid, std::string_view telegram_id) {
    // These values stand for no id at all. Without this, accounts that store one of them would
    // match.
    if (telegram_id.empty() || telegram_id == "0") return false;
    const auto users = databases_.Main().Read([&](storage::Connection& connection) {
        return connection.Select<User>("where telegram_id=? and enabled=?", telegram_id, true);
    });
    // Several accounts may share an id; one of them that may write is enough.
    return std::ranges::any_of(users, [&](const User& user) {
        const auto member = GetProjectMemberRow(uuid, user.name);
        return member && permissions::AllowWriting(member->permission);
    });
}

// The author, as long as his account is enabled and he may write in the project; otherwise its
// owner, whose own account isn't checked here. Empty when the project doesn't exist.
std::string Projects::WorksAs(std::string_view uuid, std::string_view author) {
    const auto project = GetProjectByUuid(uuid);
    if (!project) return {};
    const auto member = GetActiveMember(uuid, author);
    return member && permissions::AllowWriting(member->permission) ? std::string(author) : project->user;
}

std::vector<std::string> Projects::WhoCanMend(std::string_view uuid, std::string_view author) {
    std::string first = WorksAs(uuid, author);
    // Fails for instance when the author has become a reader and the owner is disabled. Then all
    // enabled members who may write are returned, and nobody if the project is deserted.
    if (GetActiveMember(uuid, first)) return {std::move(first)};
    return databases_.Main().Read([&](storage::Connection& connection) {
        return connection.List<std::string>(
            "select distinct m.member from project_member m join `user` u on u.name=m.member "
            "where m.project_uuid=? and m.permission<>? and u.enabled=? order by m.member",
            uuid, permissions::kRead, true);
    });
}

}  // namespace accounts
