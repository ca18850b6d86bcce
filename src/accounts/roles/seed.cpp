/*
 * Holds the built-in menus and roles and brings a database into line with them. Compare reads what
 * is stored and collects the deviations in a Difference, and Settle writes them. InitRBACData
 * compares in a read first and opens a write only if something differs, where it compares again.
 * Visibility of menus and grants added by hand stay, but menus unknown to the table here are
 * removed along with their grants.
 */
#include <algorithm>
#include <map>
#include <set>
#include <tuple>
#include <utility>

#include "accounts/roles/menus.h"
#include "base/log/log.h"

namespace accounts {
namespace {

// The views point to string literals, so they stay valid for the whole run.
struct MenuSeed {
    std::string_view key;
    std::string_view name;
    std::string_view parentKey;
    std::string_view routePath;
    std::string_view icon;
    int sortOrder;
};

// The display order comes from sortOrder and not from the position here: runtime_group stands in
// the middle but has 200 and is shown last. The position does decide the order in which missing
// grants are written. A parentKey has to be the key of another entry, and a key that is changed
// counts as one menu removed and another added, which loses its grants and visibility.
constexpr MenuSeed kMenus[] = {
    {"agent", "agent_menu", "", "/agent", "el-icon-magic-stick", 10},
    {"ai_center_group", "ai_center_menu", "", "", "el-icon-suitcase", 20},
    {"agent_scheduled_tasks", "agent_scheduled_task_menu", "ai_center_group", "/agent_scheduled_tasks", "el-icon-time",
     21},
    {"agent_trace", "agent_trace_menu", "ai_center_group", "/agent_trace", "el-icon-data-line", 23},
    {"tool_market", "tool_market_title", "ai_center_group", "/tool_market", "el-icon-suitcase", 24},
    {"workflow_group", "workflow_menu", "", "", "el-icon-position", 30},
    {"workflow_list", "workflow_list", "workflow_group", "/workflow_list", "el-icon-position", 31},
    {"api_list", "api_list", "workflow_group", "/api_list", "el-icon-connection", 32},
    {"chatbot_list", "chatbot_list", "workflow_group", "/chatbot_list", "el-icon-service", 33},
    {"cron_list", "crontab_list", "workflow_group", "/cron_list", "el-icon-timer", 34},
    {"app_dev_group", "app_dev_menu", "", "", "el-icon-s-opportunity", 40},
    {"runtime_group", "runtime_management", "", "", "el-icon-cpu", 200},
    {"execution_list", "execution_menu", "runtime_group", "/execution_list", "el-icon-tickets", 201},
    {"credential_list", "credential_menu", "app_dev_group", "/credential_list", "el-icon-key", 51},
    {"custom_app_list", "custom_app_menu", "app_dev_group", "/custom_app_list", "el-icon-box", 52},
    {"form_list", "form_menu", "app_dev_group", "/form_list", "el-icon-postcard", 53},
    {"env_list", "env_variables_menu", "app_dev_group", "/env_list", "el-icon-edit", 54},
    {"data_group", "file_management", "", "", "el-icon-folder-opened", 80},
    {"data_table_list", "data_table_menu", "data_group", "/data_table_list", "el-icon-s-grid", 81},
    {"snippet_list", "code_snippet_menu", "data_group", "/snippet_list", "el-icon-document", 82},
    {"local_file", "local_file", "data_group", "/local_file", "el-icon-files", 83},
    {"knowledge_list", "knowledge_menu", "data_group", "/knowledge_list", "el-icon-reading", 84},
    {"approval_list", "approval", "runtime_group", "/approval_list", "el-icon-s-check", 202},
    {"form_task_list", "form", "runtime_group", "/form_task_list", "el-icon-tickets", 203},
    {"run_overview", "run_overview", "runtime_group", "/run_overview", "el-icon-data-line", 204},
    {"setting_group", "setting", "", "", "el-icon-setting", 110},
    {"user_mng", "account", "setting_group", "/setting", "el-icon-user", 111},
    {"role_mng", "role_management", "setting_group", "/setting?tab=Role", "el-icon-s-custom", 112},
    {"project_list", "project_list_desc", "setting_group", "/project_list", "el-icon-folder", 113},
};

using Keys = std::vector<std::string_view>;

// Keys of the whole table, in its order, without those given. A menu added to the table therefore
// reaches the roles built with this on its own.
Keys AllBut(const Keys& left_out) {
    Keys keys;
    for (const MenuSeed& menu : kMenus)
        if (std::ranges::find(left_out, menu.key) == left_out.end()) keys.push_back(menu.key);
    return keys;
}

struct RoleSeed {
    std::string_view name;
    std::string_view description;
    // Ignored as soon as the role has one known grant, so that what an administrator took away
    // isn't given back.
    Keys first;   // granted to a role that has no grant
    // Can't be taken away for good: a missing one returns at the next start.
    Keys always;  // granted at every start
};

const std::vector<RoleSeed>& RoleSeeds() {
    static const std::vector<RoleSeed> roles = {
        {kAdministratorRole, "Super administrator with all system permissions", {}, AllBut({})},
        {"editor",
         "Editor with most features (excluding system administration)",
         AllBut({"setting_group", "user_mng", "role_mng", "project_list"}),
         {"ai_center_group", "agent_scheduled_tasks", "agent_trace", "tool_market"}},
        {"viewer",
         "Viewer with read-only access",
         {"agent", "ai_center_group", "agent_trace", "tool_market", "workflow_group", "workflow_list", "chatbot_list",
          "cron_list", "api_list", "runtime_group", "execution_list", "approval_list", "form_task_list", "data_group",
          "data_table_list", "snippet_list", "local_file", "knowledge_list", "run_overview"},
         {"ai_center_group"}}};
    return roles;
}

// How a database differs from the built-in roles and menus.
struct Difference {
    // Built-in roles that aren't stored. Stored ones aren't compared, so an edited description
    // survives.
    std::vector<Role> roles;
    std::vector<Menu> menus;  // with an id: stored, but different
    std::vector<std::string> oldMenus;
    // By name, because a role that is still to be inserted has no id yet.
    std::vector<std::pair<std::string_view, std::string_view>> grants;  // role name, menu key

    bool Empty() const { return roles.empty() && menus.empty() && oldMenus.empty() && grants.empty(); }
};

// Takes each built-in menu out of the stored ones as it is compared, so what remains at the end is
// what the table no longer knows.
void CompareMenus(storage::Connection& connection, Difference& difference) {
    std::map<std::string, Menu, std::less<>> stored;
    for (Menu& menu : connection.Select<Menu>("")) stored.emplace(menu.key, std::move(menu));
    for (const MenuSeed& seed : kMenus) {
        Menu menu;
        // Without a stored menu this one keeps id 0, which marks it for an insert.
        if (auto found = stored.extract(std::string(seed.key))) menu = std::move(found.mapped());
        // Brings the stored strings and the table's views to one type for comparing. Visibility
        // isn't among the fields, so hiding a menu is no difference.
        const auto fields = [](const auto& of) {
            return std::tuple<std::string_view, std::string_view, std::string_view, std::string_view, int>(
                of.name, of.parentKey, of.routePath, of.icon, of.sortOrder);
        };
        if (menu.id != 0 && fields(menu) == fields(seed)) continue;
        // Overwrites the fields but not the id or isVisible of a stored menu, so Settle can find
        // its row.
        menu.key = seed.key;
        menu.name = seed.name;
        menu.parentKey = seed.parentKey;
        menu.routePath = seed.routePath;
        menu.icon = seed.icon;
        menu.sortOrder = seed.sortOrder;
        difference.menus.push_back(std::move(menu));
    }
    for (const auto& [key, menu] : stored) difference.oldMenus.push_back(key);
}

// Finds missing built-in roles and the grants they lack. Roles that people created are read but
// get nothing.
void CompareRoles(storage::Connection& connection, Difference& difference) {
    std::map<std::string, std::int64_t, std::less<>> ids;
    for (const Role& role : connection.Select<Role>("")) ids.emplace(role.name, role.id);
    std::map<std::int64_t, std::set<std::string, std::less<>>> granted;
    // Grants of unknown menus are left out. A role holding just those counts as empty and gets its
    // first set again.
    for (const RoleMenu& grant : connection.Select<RoleMenu>(""))
        if (std::ranges::find(kMenus, grant.menuKey, &MenuSeed::key) != std::end(kMenus))
            granted[grant.roleId].insert(grant.menuKey);

    for (const RoleSeed& seed : RoleSeeds()) {
        const auto stored = ids.find(seed.name);
        if (stored == ids.end()) {
            Role role;
            role.name = seed.name;
            role.description = seed.description;
            role.isSystem = true;
            role.createdBy = "system";
            difference.roles.push_back(std::move(role));
        }
        // A role that isn't stored looks under id 0 and finds an empty set, so it gets both its
        // first and its permanent grants.
        const auto& has = granted[stored == ids.end() ? 0 : stored->second];
        // For example, an editor who lost cron_list but still has agent doesn't get it back, as
        // that key is in the first set only. A lost tool_market returns.
        const auto wants = [&](std::string_view key) {
            return std::ranges::find(seed.always, key) != seed.always.end() ||
                   (has.empty() && std::ranges::find(seed.first, key) != seed.first.end());
        };
        for (const MenuSeed& menu : kMenus)
            if (!has.contains(menu.key) && wants(menu.key)) difference.grants.emplace_back(seed.name, menu.key);
    }
}

Difference Compare(storage::Connection& connection) {
    Difference difference;
    CompareMenus(connection, difference);
    CompareRoles(connection, difference);
    return difference;
}

void Settle(storage::Connection& connection, Difference difference) {
    // Roles come first, because the grants at the end look up their ids by name.
    for (Role& role : difference.roles) connection.Insert(role);
    for (Menu& menu : difference.menus) {
        // Save leaves key and visibility as they are, as Menu::kStaying says.
        if (menu.id == 0) connection.Insert(menu);
        else connection.Save(menu, "where id=?", menu.id);
    }
    for (const std::string& key : difference.oldMenus) {
        // Grants hold the menu's key and are removed with it, for all roles and not just the
        // built-in ones.
        connection.Delete<RoleMenu>("where menu_key=?", key);
        connection.Delete<Menu>("where `key`=?", key);
    }
    for (const auto& [role, key] : difference.grants)
        connection.Execute("insert into role_menu (role_id, menu_key) select id, ? from `role` where name=?", key,
                           role);
}

}  // namespace

void Menus::InitRBACData() {
    try {
        storage::Database& database = databases_.Main();
        // The second comparison is needed because another process may have filled the database
        // between the read and the write. Settling the first result could then insert the same
        // rows twice.
        if (!database.Read(Compare).Empty())
            database.Write([](storage::Connection& connection) { Settle(connection, Compare(connection)); });
        base::log::Info("RBAC data initialized");
    } catch (const base::Error& error) {
        base::log::Error("Roles and menus can't be brought up to date: {} {}", error.what(), error.Cause());
    }
}

}  // namespace accounts
