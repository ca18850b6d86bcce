/*
 * Serves the routes for roles, for the menus granted to a role, and for the menu trees. Reading is
 * separate from changing: the routes that create, update, delete or assign menus ask for
 * Right::Administrator. Role texts and menu grants are listed with a version, and their saves go
 * through VersionedSave with content of the same shape, so the shapes used for listing and saving
 * have to change together.
 */
#include "api/accounts/role.h"

#include <fmt/format.h>

#include "accounts/roles/menus.h"
#include "accounts/roles/roles.h"
#include "api/frame/paging.h"
#include "api/frame/routes.h"
#include "base/text/values.h"

namespace api {

namespace {

using base::codes::kInvalidParams;

struct RoleId {
    std::int64_t id = 0;
};
BOOST_DESCRIBE_STRUCT(RoleId, (), (id))

struct RoleText {
    std::int64_t id = 0;
    std::string name;
    std::string description;
};
BOOST_DESCRIBE_STRUCT(RoleText, (), (id, name, description))

struct RoleMenus {
    std::int64_t roleId = 0;
    std::vector<std::string> menuKeys;
};
BOOST_DESCRIBE_STRUCT(RoleMenus, (), (roleId, menuKeys))

struct MenuKeys {
    std::vector<std::string> menuKeys;
};
BOOST_DESCRIBE_STRUCT(MenuKeys, (), (menuKeys))

struct MenuList {
    accounts::MenuTrees list;
};
BOOST_DESCRIBE_STRUCT(MenuList, (), (list))

struct ListedRole : accounts::Role {
    std::vector<std::string> users;
};
BOOST_DESCRIBE_STRUCT(ListedRole, (accounts::Role), (users))

RoleText TextOf(const accounts::Role& role) { return {role.id, role.name, role.description}; }

// Turns a failed condition into an error for invalid parameters, so a handler can state what it
// needs before it touches anything.
void Require(bool given, const char* otherwise) {
    if (!given) throw base::Error(kInvalidParams, otherwise);
}

}  // namespace

void RoleApi::Register(Routes& routes) {
    routes.Post("/role/list", [this](const ListRequest& request) {
        const auto page = roles_.GetRoleList(request.keyword, request.Limit(), request.Offset());
        std::vector<json::Object> list;
        // The version covers id, name and description but not the users, so giving the role to
        // somebody doesn't outdate an edit of its text.
        for (const accounts::Role& role : page.list)
            list.push_back(WithVersion(ListedRole{role, roles_.GetUsersByRole(role.name)}, TextOf(role)));
        return List(page.total, list);
    });

    routes.Post("/role/create", Right::Administrator, [this](const Caller& caller, const RoleText& request) {
        // Trimming serves the test alone; the name is passed on as it was sent.
        Require(!base::Trim(request.name).empty(), "role name is required");
        return Ok(roles_.CreateRole(request.name, request.description, caller.user));
    });

    routes.Post("/role/update", Right::Administrator, [this](const RoleText& request, const VersionedSave& save) {
        Require(request.id != 0 && !base::Trim(request.name).empty(), "id and name are required");
        // Replace gets a name for what is saved, the new content, a way to read the current
        // content and the write itself. The current role is reduced by TextOf, as in the list, or
        // the two versions could never match.
        return Ok(save.Replace(
            fmt::format("role/{}", request.id), request, [&] { return TextOf(roles_.GetRole(request.id)); },
            [&] { roles_.UpdateRole(request.id, request.name, request.description); }));
    });

    routes.Post("/role/delete", Right::Administrator, [this](const RoleId& request) {
        Require(request.id != 0, "id is required");
        roles_.DeleteRole(request.id);
        return Ok();
    });

    routes.Post("/role/menus", [this](const RoleMenus& request) {
        // An id of 0 is what a request without one leaves in the field.
        Require(request.roleId != 0, "roleId is required");
        // The same keys serve as the answer and as the content for its version.
        const MenuKeys granted{menus_.GetRoleMenuLeafKeys(request.roleId)};
        return Ok(WithVersion(granted, granted));
    });

    routes.Post("/role/assign_menus", Right::Administrator,
                [this](const RoleMenus& request, const VersionedSave& save) {
                    Require(request.roleId != 0, "roleId is required");
                    // Current and new keys are both wrapped in MenuKeys, the shape that
                    // /role/menus makes its version from. The role's id is in the name, so
                    // different roles don't share one.
                    return Ok(save.Replace(
                        fmt::format("role menus/{}", request.roleId), MenuKeys{request.menuKeys},
                        [&] { return MenuKeys{menus_.GetRoleMenuLeafKeys(request.roleId)}; },
                        [&] { menus_.AssignMenusToRole(request.roleId, request.menuKeys); }));
                });

    routes.Post("/menu/list", [this] { return Ok(MenuList{menus_.GetMenuTree()}); });

    routes.Post("/menu/user_menus",
                [this](const Caller& caller) { return Ok(MenuList{menus_.GetUserMenuTree(caller.user)}); });
}

}  // namespace api
