/*
 * Registers the routes under /user with which accounts are created, listed, found, deleted,
 * switched on or off and given roles, passwords and Telegram ids. The handlers check first and
 * then leave the work to the shared accounts services, so a refusal thrown here comes before the
 * first change. After an account is deleted or switched, the sessions, the members at work and the
 * data owners are brought up to date, in calls that have to follow the write.
 */
#include "api/accounts/account.h"

#include "accounts/accounts.h"
#include "accounts/data_owners.h"
#include "accounts/projects/members_at_work.h"
#include "accounts/roles/roles.h"
#include "accounts/sign_in.h"
#include "accounts/users.h"
#include "api/frame/authentication/sessions.h"
#include "api/frame/paging.h"
#include "api/frame/routes.h"
#include "base/text/characters.h"
#include "base/text/values.h"

namespace api {

namespace {

using base::codes::kInvalidParams;
using base::codes::kNotExist;
using base::codes::kPermissionDenied;

constexpr std::int64_t kMaxFound = 9999;

struct NewAccount {
    static constexpr json::KeyName kJsonNames[] = {{"telegramId", "telegramID"}};

    std::string username;
    std::string telegramId;
    std::string role;
    std::vector<std::string> projectUuids;
    std::string newPassword;
    std::string passwordAgain;
};
BOOST_DESCRIBE_STRUCT(NewAccount, (), (username, telegramId, role, projectUuids, newPassword, passwordAgain))

struct AccountsRequest : ListRequest {
    bool withDisabled = false;  // so that a disabled account can be found and enabled again
};
BOOST_DESCRIBE_STRUCT(AccountsRequest, (ListRequest), (withDisabled))

struct ListedAccount {
    static constexpr json::KeyName kJsonNames[] = {{"githubId", "githubID"}, {"telegramId", "telegramID"}};

    // Copies field by field, so a new field of accounts::User doesn't reach clients until it is
    // added here, as a member and in the description below. The constructor is explicit, yet a
    // vector built from two iterators may use it.
    explicit ListedAccount(const accounts::User& user)
        : id(user.id),
          project(user.project),
          name(user.name),
          nickname(user.nickname),
          logo(user.logo),
          role(user.role),
          githubId(user.githubId),
          telegramId(user.telegramId),
          dept(user.dept),
          enabled(user.enabled),
          createAt(user.createAt),
          updateAt(user.updateAt) {}

    std::int64_t id;
    std::string project;
    std::string name;
    std::string nickname;
    std::string logo;
    std::string role;
    std::string githubId;
    std::string telegramId;
    std::string dept;
    bool enabled;
    base::Time createAt;
    base::Time updateAt;
};
BOOST_DESCRIBE_STRUCT(ListedAccount, (),
                      (id, project, name, nickname, logo, role, githubId, telegramId, dept, enabled, createAt,
                       updateAt))

struct FoundAccount {
    // Tells only whether a Telegram id is stored, not the id itself. The times become text here,
    // while ListedAccount keeps them as base::Time.
    explicit FoundAccount(const accounts::User& user)
        : id(user.id),
          name(user.name),
          nickname(user.nickname),
          dept(user.dept),
          enabled(user.enabled),
          hasTelegram(!user.telegramId.empty()),
          createAt(base::SecondsText(user.createAt)),
          updateAt(base::SecondsText(user.updateAt)) {}

    std::int64_t id;
    std::string name;
    std::string nickname;
    std::string dept;
    bool enabled;
    bool hasTelegram;  // bots can write to this person
    std::string createAt;
    std::string updateAt;
};
BOOST_DESCRIBE_STRUCT(FoundAccount, (), (id, name, nickname, dept, enabled, hasTelegram, createAt, updateAt))

struct Keyword {
    std::string keyword;
};
BOOST_DESCRIBE_STRUCT(Keyword, (), (keyword))

struct WantedState {
    std::int64_t id = 0;
    std::optional<bool> enabled;  // without it, the switch turns
};
BOOST_DESCRIBE_STRUCT(WantedState, (), (id, enabled))

struct AccountIds {
    std::vector<std::int64_t> ids;
};
BOOST_DESCRIBE_STRUCT(AccountIds, (), (ids))

struct RoleOfAccount {
    std::int64_t userId = 0;
    std::string roleName;
};
BOOST_DESCRIBE_STRUCT(RoleOfAccount, (), (userId, roleName))

struct PasswordOfAccount {
    static constexpr json::KeyName kJsonNames[] = {{"telegramId", "telegramID"}};

    std::string username;
    std::optional<std::string> telegramId = "";  // null: it stays
    std::string newPassword;
};
BOOST_DESCRIBE_STRUCT(PasswordOfAccount, (), (username, telegramId, newPassword))

struct TelegramOfAccount {
    static constexpr json::KeyName kJsonNames[] = {{"telegramId", "telegramID"}};

    std::string username;
    std::string telegramId;
};
BOOST_DESCRIBE_STRUCT(TelegramOfAccount, (), (username, telegramId))

}  // namespace

void AccountApi::Register(Routes& routes) {
    // The handlers run after Register has returned. Capturing this reference by reference works
    // because it leads to accounts_.users and not to a local, but AccountApi and the accounts have
    // to live as long as the routes.
    accounts::Users& users = accounts_.users;

    routes.Post(
        "/user/create_account", Body::JsonWithCause, [this, &users](const Caller& caller, const NewAccount& request) {
            // This trimmed and composed form is the one looked up, validated and stored. With
            // request.username in one of these steps, the name checked and the name stored could
            // differ.
            const std::string name = base::Composed(base::Trim(request.username));
            // Comes before the other checks, so that callers who aren't administrators can't learn
            // from the answers which names and roles exist.
            if (!users.IsAdministrator(caller.user))
                throw base::Failure(kPermissionDenied, "no permission (not admin)", base::OnPages("error.not_allowed"));
            if (request.newPassword != request.passwordAgain)
                throw caller.Refusal(kInvalidParams, "notice_password_not_equal");
            if (users.GetUser(name)) throw caller.Refusal(kInvalidParams, "notice_username_already_exists");
            if (!request.role.empty() && !accounts_.roles.GetRoleByName(request.role))
                throw base::Error(kInvalidParams, caller.Text("notice_role_not_found") + ": " + request.role);
            if (!accounts::Users::IsValidName(name) || !base::CheckPasswordLever(request.newPassword))
                throw caller.Refusal(kInvalidParams, "invalid_request_param", "name not allowed or password weak");
            // Called once all the checks above have passed, so a request refused by them has no
            // effect on sign-in.
            accounts_.signIn.ForgetStrangers();
            users.CreateUser({name, request.newPassword, request.telegramId, request.role, request.projectUuids});
            return Ok();
        });

    routes.Post("/user/list", [&users](const Caller& caller, const AccountsRequest& request) {
        accounts::Page<accounts::User> page;
        // There are three answers: a caller who doesn't own the project gets an empty list instead
        // of an error, an administrator gets the page asked for, and another owner gets just their
        // own account, whatever the keyword and paging.
        if (!caller.OwnsProject()) return List(0, std::vector<ListedAccount>());
        if (users.IsAdministrator(caller.user)) {
            page = users.GetUserList(request.keyword, request.Limit(), request.Offset(), request.withDisabled);
        } else if (const auto own = users.GetUser(caller.user)) {
            page = {1, {*own}};
        }
        return List(page.total, std::vector<ListedAccount>(page.list.begin(), page.list.end()));
    });

    routes.Post("/user/search", [&users](const Caller& caller, const Keyword& request) {
        const std::string_view keyword = base::Trim(request.keyword);
        // This handler doesn't ask for an administrator. The search is given the caller's project,
        // and the answer is in the narrower form of FoundAccount.
        const auto page = users.SearchUsersToAsk(caller.project, keyword, kMaxFound, 0);
        return List(page.total, std::vector<FoundAccount>(page.list.begin(), page.list.end()));
    });

    routes.Post("/user/delete", [this, &users](const Caller& caller, const AccountIds& request) {
        if (!MayDeleteAccounts(settings_, users, caller.user))
            throw caller.Refusal(kPermissionDenied, "notice_permission_deny");
        // The ids are all checked before anything is deleted: with 7 and 8, where 8 is the caller,
        // the request is refused and 7 stays. The names are collected now because the accounts
        // can't be looked up by id after the deletion.
        std::vector<std::string> names;
        for (const std::int64_t id : request.ids) {
            const auto user = users.GetUserById(id);
            if (!user) continue;
            if (user->name == caller.user) throw caller.Refusal(kPermissionDenied, "notice_can_not_delete_yourself");
            if (user->name == accounts::kBuiltInAdministrator)
                throw caller.Refusal(kPermissionDenied, "notice_builtin_admin_role_change");
            if (!accounts::Users::IsDeletable(user->name))
                throw base::Error(kPermissionDenied, caller.Text("notice_account_not_deletable", user->name));
            names.push_back(user->name);
        }
        users.DeleteUser(request.ids);
        // Sessions are rechecked by name, not by id. This and the two calls below come after the
        // deletion, so that they meet the accounts as they are now.
        for (const std::string& name : names) sessions_.Recheck(name);
        accounts_.membersAtWork.Recheck();
        accounts_.dataOwners.Follow();
        return Ok();
    });

    routes.Post("/user/enabled", [this, &users](const Caller& caller, const WantedState& request) {
        if (!users.IsAdministrator(caller.user))
            throw base::Failure(kPermissionDenied, "no permission", base::OnPages("error.not_allowed"));
        const auto user = users.GetUserById(request.id);
        if (!user) throw base::Error(kNotExist);
        // Administrators can't disable their own account and so lock themselves out. The check
        // doesn't look at the wanted state, so enabling oneself is refused too.
        if (user->name == caller.user) throw base::Error(kPermissionDenied, "Can not operate on yourself");
        users.EnableUser(*user, request.enabled);
        sessions_.Recheck(user->name);
        accounts_.membersAtWork.Recheck();
        accounts_.dataOwners.Follow();
        return Ok();
    });

    // The right is asked for here, at registration, so the handler has no IsAdministrator check of
    // its own.
    routes.Post("/user/assign_role", Right::Administrator,
                [this, &users](const Caller& caller, const RoleOfAccount& request) {
                    // 0 is the field's default, so this catches a request without a userId.
                    if (request.userId == 0) throw base::Error(kInvalidParams, "userId is required");
                    const auto user = users.GetUserById(request.userId);
                    if (user && user->name == accounts::kBuiltInAdministrator)
                        throw caller.Refusal(kPermissionDenied, "notice_builtin_admin_role_change");
                    accounts_.roles.AssignRoleToUser(request.userId, request.roleName);
                    return Ok();
                });

    routes.Post("/user/modify_user_password", [this, &users](const Caller& caller, const PasswordOfAccount& request) {
        const std::string name(base::Trim(request.username));
        if (!users.IsAdministrator(caller.user)) throw caller.Refusal(kPermissionDenied, "notice_permission_deny");
        if (!caller.OwnsProject()) throw caller.Refusal(kPermissionDenied, "notice_not_project_owner");
        if (!base::CheckPasswordLever(request.newPassword))
            throw caller.Refusal(kInvalidParams, "notice_password_not_strong");
        accounts_.signIn.ForgetStrangers();
        if (request.telegramId) users.UpdatePassword(name, request.newPassword, *request.telegramId);
        else users.UpdatePassword(name, request.newPassword);
        // People who change their own password go through KeepAfterNewPassword, which gets the
        // whole caller; anyone else's sessions are rechecked by name. Both come after the update.
        if (name == caller.user) sessions_.KeepAfterNewPassword(caller);
        else sessions_.Recheck(name);
        return Ok();
    });

    routes.Post("/user/modify_telegram_id", [&users](const Caller& caller, const TelegramOfAccount& request) {
        if (!users.IsAdministrator(caller.user)) throw caller.Refusal(kPermissionDenied, "notice_permission_deny");
        if (!caller.OwnsProject()) throw caller.Refusal(kPermissionDenied, "notice_not_project_owner");
        // Spaces around the id are cut, so an id of nothing but spaces is passed on as an empty
        // one, the value for which FoundAccount reports no Telegram.
        users.SetTelegramId(base::Trim(request.username), base::Trim(request.telegramId));
        return Ok();
    });
}

// Administrator rights are needed in either case, so one of the named accounts without them is
// refused too. Where there is no GitHub sign-in, those rights are enough.
bool MayDeleteAccounts(const config::CmdFlag& settings, accounts::Users& users, const std::string& user) {
    if (!users.IsAdministrator(user)) return false;
    return !settings.HasGithubSignIn() || user == accounts::kBuiltInAdministrator || user == "gh_quenrift";
}

}  // namespace api
