#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "storage/record.h"

namespace accounts {

// Its holders see every menu and administer accounts and roles.
inline constexpr std::string_view kAdministratorRole = "administrator";

// What a user sees of the editor's navigation. Users hold a role by its name.
struct Role {
    std::int64_t id = 0;
    std::string name;
    std::string description;
    bool isSystem = false;  // keeps its name and can't be deleted
    std::string createdBy;
    base::Time createAt;
    base::Time updateAt;

    static storage::Layout Table();
};
BOOST_DESCRIBE_STRUCT(Role, (), (id, name, description, isSystem, createdBy, createAt, updateAt))

struct Menu {
    std::int64_t id = 0;
    std::string key;
    std::string name;  // catalogue key of the label
    std::string parentKey;
    std::string routePath;  // empty for a group
    std::string icon;
    int sortOrder = 0;
    bool isVisible = true;

    static storage::Layout Table();
    // What a save leaves as it is.
    static constexpr std::string_view kStaying[] = {"key", "isVisible"};
};
BOOST_DESCRIBE_STRUCT(Menu, (), (id, key, name, parentKey, routePath, icon, sortOrder, isVisible))

// Grants one menu to one role.
struct RoleMenu {
    std::int64_t id = 0;
    std::int64_t roleId = 0;
    std::string menuKey;

    static storage::Layout Table();
};
BOOST_DESCRIBE_STRUCT(RoleMenu, (), (id, roleId, menuKey))

// A menu with its children. Without children the list is absent, which JSON shows as null.
struct MenuTree;
using MenuTrees = std::optional<std::vector<MenuTree>>;
struct MenuTree : Menu {
    MenuTrees children;
};
BOOST_DESCRIBE_STRUCT(MenuTree, (Menu), (children))

}  // namespace accounts
