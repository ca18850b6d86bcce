#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "accounts/data_owners.h"
#include "accounts/page.h"
#include "accounts/passwords.h"
#include "accounts/projects/projects.h"
#include "accounts/user.h"
#include "base/cache/ttl_cache.h"
#include "config/settings.h"
#include "storage/database.h"

namespace accounts {

struct NewUser {
    std::string name;
    std::string password;
    std::string telegramId = {};
    std::string role = {};                   // must exist when given
    std::vector<std::string> projects = {};  // further projects, joined as "owner"
};

class Users {
public:
    Users(storage::Databases& databases, Projects& projects, DataOwners& data, const config::CmdFlag& flag);

    // Names appear in lists, paths and links: at most 100 letters that can name a folder, and none of , ; #
    static bool IsValidName(std::string_view name);
    // "admin" and the built-in administrator can't be deleted.
    static bool IsDeletable(std::string_view name);

    // Makes the account with its personal project, or nothing at all. Throws Error (invalidParams) for a name that is
    // invalid or taken.
    std::int64_t CreateUser(const NewUser& account);
    // For accounts that another service vouches for: makes the account, or refreshes what that service says of it.
    // Returns the new account's id, 0 for a known one. Throws Error (invalidParams) for a name that belongs to another
    // account of that service.
    std::int64_t AddOrUpdateUser(const User& user);
    // From now on the account belongs to the one at GitHub with this number, unless it already belongs to another.
    void BindToGithub(std::string_view name, std::int64_t number);
    // Makes the built-in administrator with the initial password, unless it exists.
    void InitAdministratorPwd();

    std::optional<User> GetUser(std::string_view name);
    std::optional<User> GetUserById(std::int64_t id);
    std::optional<User> GetUserByGithubNumber(std::int64_t number);

    // Enabled accounts whose name or nickname contains the keyword, whatever its case; the others only on request.
    Page<User> GetUserList(std::string_view keyword, std::int64_t limit, std::int64_t offset,
                           bool with_disabled = false);
    // The account with this name, for a project whose workflow names it: nothing while it is disabled, or once the
    // project has removed it.
    std::optional<User> GetUserFor(std::string_view project, std::string_view name);
    // The same for somebody whom a workflow asks: a deserted project asks only its members. On the hosted service, all
    // projects do so.
    std::optional<User> GetUserToAsk(std::string_view project, std::string_view name);
    Page<User> SearchUsersToAsk(std::string_view project, std::string_view keyword, std::int64_t limit,
                                std::int64_t offset);
    // One entry for each of these accounts that is found for the project, empty for one without a binding.
    std::vector<std::string> GetTelegramIdsByNames(std::string_view project, const std::vector<std::string>& names);

    bool IsAdministrator(std::string_view name);
    // Those who can sign in.
    std::vector<std::string> GetAdministrators();
    bool HasPassword(const User& user, std::string_view password, Passwords::Queue queue = Passwords::Queue::Known);
    // The same for the setting InitPassword, mostly answered from memory.
    bool HasInitialPassword(const User& user);
    // The enabled account with this name and password; every refusal takes equally long. A password that is stored in
    // an outdated form is rehashed. The account remembers the caller's network (base::NetworkOf): those who call from
    // where it has signed in before needn't wait for strangers.
    std::optional<User> Authenticate(std::string_view name, std::string_view password, std::string_view network);

    // These throw Error (notExist) for an unknown name.
    void UpdatePassword(std::string_view name, std::string_view password);
    void UpdatePassword(std::string_view name, std::string_view password, std::string_view telegram_id);
    void SetTelegramId(std::string_view name, std::string_view telegram_id);
    // Without a wanted state it becomes the opposite of `user`'s, so that two simultaneous clicks toggle it only once.
    void EnableUser(const User& user, std::optional<bool> wanted = {});
    // Deletes the accounts, their memberships and the projects that they own, and disables the keys of those projects.
    // Unknown ids and accounts that are not deletable are left alone. DataOwners::Follow does the rest.
    void DeleteUser(const std::vector<std::int64_t>& ids);

private:
    std::string Hash(std::string_view password);
    void RememberInitial(const std::string& digest, bool is_initial);
    std::int64_t Insert(storage::Connection& connection, User user);
    void RememberNetwork(const User& user, std::string_view network);

    storage::Databases& databases_;
    Projects& projects_;
    DataOwners& data_;
    const config::CmdFlag& flag_;
    Passwords passwords_{flag_};
    base::TtlCache initial_{10'000, std::chrono::hours(24)};  // by digest: whether it is that of InitPassword
};

bool HasUsers(storage::Database& database);

}  // namespace accounts
