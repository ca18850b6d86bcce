/*
 * Reads the menus and the roles' grants, and shapes them into flat lists of keys or into trees. A
 * user's tree comes from the keys that his role allows: the menus are filtered by these first and
 * nested afterwards. Assigning menus replaces all grants of a role in one transaction.
 */
#include "accounts/roles/menus.h"

#include <fmt/format.h>

#include <algorithm>
#include <set>

#include "accounts/user.h"
#include "base/reason.h"

namespace accounts {
namespace {

std::vector<Menu> AllMenus(storage::Connection& connection) {
    return connection.Select<Menu>("order by sort_order, id");
}

std::vector<std::string> Grants(storage::Connection& connection, std::int64_t role_id) {
    return connection.List<std::string>("select menu_key from role_menu where role_id=? order by id", role_id);
}

std::vector<std::string> Keys(const std::vector<Menu>& menus) {
    std::vector<std::string> keys;
    for (const Menu& menu : menus) keys.push_back(menu.key);
    return keys;
}

// An unknown user is an error, while a role without a row just grants nothing. Administrators get
// every menu, whatever grants are stored for their role.
std::vector<std::string> UserKeys(storage::Connection& connection, std::string_view name) {
    const auto user = connection.Find<User>("where name=?", name);
    if (!user) throw base::Error(base::codes::kInternal, fmt::format("user not found: {}", storage::kNoRow));
    if (user->role == kAdministratorRole) return Keys(AllMenus(connection));
    const auto role = connection.Find<Role>("where name=?", user->role);
    return role ? Grants(connection, role->id) : std::vector<std::string>();
}

// Starts from the menus whose parent key is empty and keeps the order of the list among siblings.
// A menu whose parent isn't in the list is left out with all below it. Without children the result
// is nullopt, not an empty list.
MenuTrees BuildMenuTree(const std::vector<Menu>& menus, const std::string& parent_key) {
    std::vector<MenuTree> nodes;
    for (const Menu& menu : menus)
        if (menu.parentKey == parent_key) nodes.push_back({menu, BuildMenuTree(menus, menu.key)});
    if (nodes.empty()) return std::nullopt;
    return nodes;
}

}  // namespace

std::vector<Menu> Menus::GetAllMenus() { return databases_.Main().Read(AllMenus); }

MenuTrees Menus::GetMenuTree() { return BuildMenuTree(GetAllMenus(), {}); }

std::vector<std::string> Menus::GetRoleMenuKeys(std::int64_t role_id) {
    return databases_.Main().Read([&](storage::Connection& connection) { return Grants(connection, role_id); });
}

std::vector<std::string> Menus::GetRoleMenuLeafKeys(std::int64_t role_id) {
    std::set<std::string> parents;
    for (const Menu& menu : GetAllMenus()) parents.insert(menu.parentKey);
    auto keys = GetRoleMenuKeys(role_id);
    // Drops the keys that some menu names as its parent. If b lies below a and both are granted,
    // only b remains.
    std::erase_if(keys, [&](const std::string& key) { return parents.contains(key); });
    return keys;
}

void Menus::AssignMenusToRole(std::int64_t role_id, const std::vector<std::string>& keys) {
    // The key being inserted, so that an error can name it; null until the first one.
    const std::string* current = nullptr;
    try {
        databases_.Main().Write([&](storage::Connection& connection) {
            current = nullptr;
            if (!connection.Find<Role>("where id=?", role_id))
                base::ThrowInternal(fmt::format("role not found: {}", storage::kNoRow),
                                    base::OnPages("error.not_exist"));
            // Takes away the old grants first, so an empty list of keys leaves the role without
            // any.
            connection.Delete<RoleMenu>("where role_id=?", role_id);
            for (const std::string& key : keys) {
                current = &key;
                RoleMenu grant{.roleId = role_id, .menuKey = key};
                connection.Insert(grant);
            }
        });
    } catch (const base::Error& error) {
        // Nothing was being inserted yet, as when the role doesn't exist: that error goes on
        // unchanged.
        if (!current) throw;
        throw base::Error(
            error.Code(),
            fmt::format("assign menu failed: roleId={}, menuKey={}, err={}", role_id, *current, error.what()),
            error.Cause());
    }
}

MenuTrees Menus::GetUserMenuTree(std::string_view user) {
    return databases_.Main().Read([&](storage::Connection& connection) {
        const auto keys = UserKeys(connection, user);
        auto menus = AllMenus(connection);
        // A granted menu whose parent isn't granted passes this filter, but then finds no place in
        // the tree.
        std::erase_if(menus, [&](const Menu& menu) { return std::ranges::find(keys, menu.key) == keys.end(); });
        return BuildMenuTree(menus, {});
    });
}

}  // namespace accounts
