#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "accounts/page.h"
#include "accounts/roles/role.h"
#include "storage/database.h"

namespace accounts {

// Failures are Error (internalError) with a text for the administrator.
class Roles {
public:
    explicit Roles(storage::Databases& databases) : databases_(databases) {}

    Page<Role> GetRoleList(std::string_view keyword, std::int64_t limit, std::int64_t offset);
    std::optional<Role> GetRoleByName(std::string_view name);
    Role GetRole(std::int64_t id);
    std::vector<std::string> GetUsersByRole(std::string_view name);

    Role CreateRole(std::string_view name, std::string_view description, std::string_view creator);
    // A new name reaches the role's holders too.
    void UpdateRole(std::int64_t id, std::string_view name, std::string_view description);
    // Refused while somebody holds the role.
    void DeleteRole(std::int64_t id);
    // An empty name takes the user's role away.
    void AssignRoleToUser(std::int64_t user_id, std::string_view role_name);
    // The same as a part of a larger transaction.
    static void AssignRoleToUser(storage::Connection& connection, std::int64_t user_id, std::string_view role_name);

private:
    storage::Databases& databases_;
};

}  // namespace accounts
