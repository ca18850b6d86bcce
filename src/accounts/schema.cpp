/*
 * Describes how the account records are stored: table names, column lengths, and the indexes that
 * speed up lookups or forbid duplicates. Each record type has a Table function that returns its
 * layout, and Tables gathers them into one list. Columns are given by their database names, such
 * as created_by for the member createdBy. Columns that refer to each other by value, such as
 * user.role and role.name, need matching lengths.
 */
#include "accounts/schema.h"

#include "accounts/credentials/credential.h"
#include "accounts/data_owners.h"
#include "accounts/messages/message.h"
#include "accounts/projects/api_key.h"
#include "accounts/projects/configs.h"
#include "accounts/projects/env_var.h"
#include "accounts/projects/project.h"
#include "accounts/rate_limits.h"
#include "accounts/roles/role.h"
#include "accounts/user.h"

namespace accounts {

storage::Layout User::Table() {
    // Role holds the name of a role, so its length has to follow role.name. Its index serves the
    // search for holders when a role is listed, renamed or deleted. The unique name means that a
    // name stands for at most one user.
    return {.table = "user",
            .lengths = {{"project", 100},
                        {"name", 100},
                        {"nickname", 100},
                        {"role", 100},
                        {"tel", 100},
                        {"email", 100},
                        {"password", 255},
                        {"wxwork_id", 100},
                        {"telegram_id", 100},
                        {"dingtalk_id", 100},
                        {"github_id", 100},
                        {"lang", 32},
                        {"dept", 100},
                        {"logo", 255},
                        {"remark", 1000},
                        {"networks", 255}},
            .indexed = {"role", "telegram_id", "github_number"},
            .indexes = {storage::Unique("user_uniq", {"name"})}};
}

storage::Layout DeletedUser::Table() {
    // The name is indexed but not unique, so the same name can be recorded here more than once.
    return {.table = "deleted_user", .lengths = {{"name", 100}}, .indexed = {"name"}};
}

storage::Layout DeletedProject::Table() { return {.table = "deleted_project", .lengths = {{"uuid", 64}}}; }

storage::Layout Project::Table() {
    // The uuid is the unique one. Two projects may have the same name, even for one user.
    return {.table = "project",
            .lengths = {{"uuid", 64}, {"user", 100}, {"name", 1024}},
            .indexed = {"user"},
            .indexes = {storage::Unique("project_uniq", {"uuid"})}};
}

// Not unique: databases in use hold members who joined twice.
storage::Layout ProjectMember::Table() {
    return {.table = "project_member",
            .lengths = {{"project_uuid", 64}, {"member", 100}, {"permission", 100}},
            .indexed = {"project_uuid", "member"}};
}

storage::Layout RemovedMember::Table() {
    // As with members, the same pair may occur repeatedly. The uuid has the length it has in
    // project.
    return {.table = "removed_member",
            .lengths = {{"project_uuid", 64}, {"member", 100}},
            .indexed = {"project_uuid", "member"}};
}

storage::Layout ApiKey::Table() {
    // No two keys can share a secret_id, in whatever project they are, so it identifies one row by
    // itself.
    return {.table = "api_key",
            .lengths = {{"project", 100}, {"user", 100}, {"name", 200}, {"secret_id", 64}, {"secret_key", 128}},
            .indexed = {"project"},
            .indexes = {storage::Unique("api_key_uniq", {"secret_id"})}};
}

storage::Layout Role::Table() {
    // The unique name makes CreateRole and UpdateRole fail with a duplicate key when a name is
    // taken, and lets GetRoleByName expect at most one row.
    return {.table = "role",
            .lengths = {{"name", 100}, {"description", 500}, {"created_by", 100}},
            .indexes = {storage::Unique("role_uniq", {"name"})}};
}

storage::Layout Menu::Table() {
    // With a unique key, CompareMenus can collect the stored menus by key without losing one.
    // parent_key and role_menu.menu_key hold such keys and have the same length.
    return {.table = "menu",
            .lengths = {{"key", 100}, {"name", 100}, {"parent_key", 100}, {"route_path", 200}, {"icon", 100}},
            .indexes = {storage::Unique("menu_uniq", {"key"})}};
}

storage::Layout RoleMenu::Table() {
    // Nothing here forbids granting a menu twice to a role, so code that adds grants has to check
    // for existing ones first, as CompareRoles does.
    return {.table = "role_menu", .lengths = {{"menu_key", 100}}, .indexed = {"role_id"}};
}

storage::Layout EnvVariable::Table() {
    // Neither key nor project is unique, so the table itself accepts two variables with the same
    // key in one project.
    return {.table = "env_variable",
            .lengths = {{"user", 100}, {"project", 100}, {"key", 200}, {"type", 200}},
            .indexed = {"project"}};
}

storage::Layout Credential::Table() {
    return {
        .table = "credential",
        .lengths = {{"name", 200}, {"desc", 500}, {"project", 100}, {"user", 100}, {"template", 200}, {"others", 500}},
        .indexed = {"project"}};
}

storage::Layout Config::Table() {
    // One row for each combination of the three: the same key may be stored for another user or
    // another project, but a second row for the same three is refused.
    return {.table = "config",
            .lengths = {{"project", 100}, {"user", 100}, {"key", 100}},
            .indexes = {storage::Unique("config_uniq", {"project", "user", "key"})}};
}

storage::Layout IpRateLimit::Table() { return {.table = "ip_rate_limit", .lengths = {{"user", 100}, {"api", 255}}}; }

storage::Layout Message::Table() {
    return {
        .table = "message",
        .lengths = {{"user", 128},
                    {"project", 128},
                    {"title", 1024},
                    {"md5", 32},
                    {"msg_type", 255},
                    {"date", 64},
                    {"sender", 100},
                    {"execution_uid", 32}},
        .indexed = {"project", "execution_uid"},
        .indexes = {storage::Unique("message_uniq", {"user", "md5", "date"}), {"message_status", {"user", "status"}}},
        .uniqueIds = true};
}

std::vector<storage::Table> Tables() {
    using storage::TableOf;
    // A new record type needs an entry here as well as its Table function, or users of this list
    // won't learn of its table.
    return {TableOf<User>(),          TableOf<DeletedUser>(),   TableOf<DeletedProject>(), TableOf<Project>(),
            TableOf<ProjectMember>(), TableOf<RemovedMember>(), TableOf<ApiKey>(),         TableOf<Role>(),
            TableOf<Menu>(),          TableOf<RoleMenu>(),      TableOf<EnvVariable>(),    TableOf<IpRateLimit>(),
            TableOf<Config>(),        TableOf<Credential>(),    TableOf<Message>()};
}

}  // namespace accounts
