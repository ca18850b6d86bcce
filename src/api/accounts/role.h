#pragma once

namespace accounts {
class Menus;
class Roles;
}  // namespace accounts

namespace api {

class Routes;

// Roles, and the menus that they grant.
class RoleApi {
public:
    RoleApi(accounts::Roles& roles, accounts::Menus& menus) : roles_(roles), menus_(menus) {}

    void Register(Routes& routes);

private:
    accounts::Roles& roles_;
    accounts::Menus& menus_;
};

}  // namespace api
