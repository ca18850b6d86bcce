#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "accounts/roles/role.h"
#include "storage/database.h"

namespace accounts {

// The editor's navigation and who sees what of it. Failures are Error (internalError) with a text for people.
class Menus {
public:
    explicit Menus(storage::Databases& databases) : databases_(databases) {}

    // In display order.
    std::vector<Menu> GetAllMenus();
    MenuTrees GetMenuTree();

    std::vector<std::string> GetRoleMenuKeys(std::int64_t role_id);
    // Without the groups, as the role editor ticks them.
    std::vector<std::string> GetRoleMenuLeafKeys(std::int64_t role_id);
    // Replaces all grants of the role.
    void AssignMenusToRole(std::int64_t role_id, const std::vector<std::string>& keys);

    // A menu whose parent isn't granted doesn't appear.
    MenuTrees GetUserMenuTree(std::string_view user);

    // Brings roles, menus and their default grants up to this version's. Run at every start: a database that has them
    // is only read. A failure is logged and doesn't stop the start.
    void InitRBACData();

private:
    storage::Databases& databases_;
};

}  // namespace accounts
