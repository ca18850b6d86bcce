/*
 * Keeps roles and their link to users, who store the role's name and not its id. Reads run in a
 * Read transaction and changes in a Write one, where a thrown error undoes the steps before it.
 * Renaming, deleting and assigning all write the role's row, so they wait for one another and
 * can't leave a user with a role that is gone.
 */
#include "accounts/roles/roles.h"

#include <fmt/format.h>

#include "accounts/user.h"
#include "base/reason.h"

namespace accounts {
namespace {

// Turns a missing row into an error with a text for the page, so callers can use the result
// unchecked.
Role Need(storage::Connection& connection, std::int64_t id) {
    auto role = connection.Find<Role>("where id=?", id);
    if (!role)
        base::ThrowInternal(fmt::format("role not found: {}", storage::kNoRow), base::OnPages("error.not_exist"));
    return *std::move(role);
}

// Writing the role first locks its row, so that nobody renames, deletes or assigns it until this transaction ends.
Role Hold(storage::Connection& connection, std::int64_t id) {
    connection.Execute("update `role` set name=name where id=?", id);
    return Need(connection, id);
}

}  // namespace

Page<Role> Roles::GetRoleList(std::string_view keyword, std::int64_t limit, std::int64_t offset) {
    const std::string pattern = storage::Containing(keyword);
    return databases_.Main().Read([&](storage::Connection& connection) {
        // Total counts all matches and not just this page. Both queries share one pattern and one
        // transaction. Names are compared in lower case, and ordering by id puts older roles
        // first.
        return Page<Role>{
            .total = connection.Count<Role>("where lower(name) like lower(?) escape '!'", pattern),
            .list = connection.Select<Role>("where lower(name) like lower(?) escape '!' order by id limit ? offset ?",
                                            pattern, PageLimit(limit), PageOffset(offset))};
    });
}

std::optional<Role> Roles::GetRoleByName(std::string_view name) {
    return databases_.Main().Read(
        [&](storage::Connection& connection) { return connection.Find<Role>("where name=?", name); });
}

Role Roles::GetRole(std::int64_t id) {
    return databases_.Main().Read([&](storage::Connection& connection) { return Need(connection, id); });
}

std::vector<std::string> Roles::GetUsersByRole(std::string_view name) {
    return databases_.Main().Read([&](storage::Connection& connection) {
        return connection.List<std::string>("select name from `user` where `role`=? order by id", name);
    });
}

Role Roles::CreateRole(std::string_view name, std::string_view description, std::string_view creator) {
    try {
        return databases_.Main().Write([&](storage::Connection& connection) {
            Role role;
            role.name = name;
            role.description = description;
            role.createdBy = creator;
            // Insert fills in the id that the caller gets back. isSystem stays false, so a role
            // made here can be renamed and deleted later.
            connection.Insert(role);
            return role;
        });
    } catch (const base::Error& error) {
        base::Reason reason = base::WholeReasonOf(error);
        // A reason that already has a text for the page is kept, and the general one fills in
        // otherwise.
        if (reason.page.empty()) reason = base::OnPages("error.role_create");
        throw base::Failure(error.Code(), fmt::format("create role failed: {}", error.what()), std::move(reason),
                            error.Cause());
    }
}

void Roles::UpdateRole(std::int64_t id, std::string_view name, std::string_view description) try {
    databases_.Main().Write([&](storage::Connection& connection) {
        const Role role = Hold(connection, id);
        // A save with an unchanged name passes this block, so a system role can still get a new
        // description.
        if (role.name != name) {
            if (role.isSystem) base::ThrowInternal("system role name cannot be changed");
            // Holders are moved first. If the new name is taken, the update below fails and their
            // old role name comes back with the rollback.
            connection.Update<User>("`role`=? where `role`=?", name, role.name);
        }
        connection.Update<Role>("name=?, description=? where id=?", name, description, id);
    });
} catch (const storage::DuplicateKey& error) {
    throw base::Error(error.Code(), fmt::format("update role failed: {}", error.what()), error.Cause());
}

void Roles::DeleteRole(std::int64_t id) {
    databases_.Main().Write([&](storage::Connection& connection) {
        const Role role = Hold(connection, id);
        if (role.isSystem) base::ThrowInternal("system role cannot be deleted");
        // Counted after Hold: an assignment that came first is committed and seen here, and a
        // later one waits for this transaction.
        if (const auto holders = connection.Count<User>("where `role`=?", role.name); holders > 0)
            base::ThrowInternal(fmt::format("role is in use by {} user(s), cannot delete", holders),
                                base::OnPages("error.role_in_use"));
        // Grants refer to the role by id and would stay behind without this.
        connection.Delete<RoleMenu>("where role_id=?", id);
        connection.Delete<Role>("where id=?", id);
    });
}

void Roles::AssignRoleToUser(std::int64_t user_id, std::string_view role_name) {
    databases_.Main().Write([&](storage::Connection& connection) { AssignRoleToUser(connection, user_id, role_name); });
}

void Roles::AssignRoleToUser(storage::Connection& connection, std::int64_t user_id, std::string_view role_name) {
    // Zero rows means there is no such user.
    if (connection.Update<User>("`role`=? where id=?", role_name, user_id) == 0)
        base::ThrowInternal(fmt::format("user not found: {}", storage::kNoRow), base::OnPages("error.not_exist"));
    // Writing the name onto itself checks that the role exists and locks its row until the
    // transaction ends. If a deletion was first, no row is found and the error also undoes the
    // user's change above. An empty name has no row to look for.
    if (!role_name.empty() && connection.Execute("update `role` set name=name where name=?", role_name) == 0)
        base::ThrowInternal(fmt::format("role not found: {}", role_name), base::OnPages("error.not_exist"));
}

}  // namespace accounts
