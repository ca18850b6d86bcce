/*
 * Stores the accounts and decides who may sign in or be asked. New accounts pass through Insert,
 * which makes the personal project and the account's row within the caller's write, so that
 * neither stays without the other. A sign-in goes through Authenticate: it verifies the password,
 * remembers the network and renews an outdated digest. Hash, HasPassword and HasInitialPassword
 * share the memory initial_, which is keyed by digest, so a changed password never meets an old
 * answer.
 */
#include "accounts/users.h"

#include <algorithm>

#include "accounts/known_networks.h"
#include "accounts/roles/role.h"
#include "accounts/roles/roles.h"
#include "base/crypto/crypto.h"
#include "base/log/log.h"
#include "base/text/utf8.h"

namespace accounts {
namespace {

// Takes three values in this order: the least value of enabled, then the pattern twice. With true
// only enabled accounts match, with false all do, since both 0 and 1 are at least 0. The
// parentheses keep a condition that is appended with "and" from applying to the nickname alone.
constexpr std::string_view kMatching =
    "where enabled>=? and (lower(name) like lower(?) escape '!' or lower(nickname) like lower(?) escape '!')";

// Counts and selects with the same condition and values, so the total belongs to the list. The
// values are bound in the order of their question marks, with limit and offset last. Sorting by id
// gives the pages a fixed order.
template <class... Values>
Page<User> FindPage(storage::Database& database, const std::string& where, std::int64_t limit, std::int64_t offset,
                    const Values&... values) {
    return database.Read([&](storage::Connection& connection) {
        return Page<User>{.total = connection.Count<User>(where, values...),
                          .list = connection.Select<User>(where + " order by id limit ? offset ?", values...,
                                                          PageLimit(limit), PageOffset(offset))};
    });
}

}  // namespace

Users::Users(storage::Databases& databases, Projects& projects, DataOwners& data, const config::CmdFlag& flag)
    : databases_(databases), projects_(projects), data_(data), flag_(flag) {}

// Folders are called by it, too, which may have so many bytes in their names.
bool Users::IsValidName(std::string_view name) {
    // The parameter is unsigned because the bytes of letters beyond ASCII may be negative as char,
    // and would then count as below 0x20.
    const auto is_control = [](unsigned char c) { return c < 0x20 || c == 0x7f; };
    // Two limits, as a character may take several bytes: 100 characters of three bytes each pass
    // the first, but their 300 bytes fail the second.
    const bool is_short = base::FirstCharacters(name, 100) == name && name.size() <= 255;
    return !name.empty() && is_short && name != "." && name != ".." &&
           name.find_first_of(",;#/\\") == std::string_view::npos && std::ranges::none_of(name, is_control);
}

bool Users::IsDeletable(std::string_view name) { return name != kBuiltInAdministrator && name != "admin"; }

std::int64_t Users::CreateUser(const NewUser& account) {
    if (!IsValidName(account.name)) throw base::Error(base::codes::kInvalidParams, "Invalid parameters");

    User user;
    user.name = account.name;
    // Hashed before the lock is taken and the write begins, so that neither lasts through it.
    user.password = Hash(account.password);
    user.telegramId = account.telegramId;
    user.enabled = true;
    // Held until the function returns, and so until the write is over.
    const state::LockHandle held = data_.FreeName(user.name);
    return databases_.Main().Write([&](storage::Connection& connection) {
        const std::int64_t id = Insert(connection, user);
        // The role and the memberships belong to the same write as the account: if one of them
        // throws, no account is left behind.
        if (!account.role.empty()) Roles::AssignRoleToUser(connection, id, account.role);
        for (const std::string& project : account.projects)
            if (!project.empty()) projects_.AddProjectMember(connection, project, account.name, permissions::kOwner);
        return id;
    });
}

std::int64_t Users::AddOrUpdateUser(const User& user) {
    const state::LockHandle held = data_.FreeName(user.name);
    return databases_.Main().Write([&](storage::Connection& connection) -> std::int64_t {
        // Name and number must both match. If the name belongs to an account with another number,
        // no row is updated, and Insert then fails on the taken name.
        const bool known =
            connection.Update<User>(
                "github_id=?, email=?, remark=?, nickname=?, logo=? where name=? and github_number=?", user.githubId,
                user.email, user.remark, user.nickname, user.logo, user.name, user.githubNumber) > 0;
        return known ? 0 : Insert(connection, user);
    });
}

void Users::BindToGithub(std::string_view name, std::int64_t number) {
    databases_.Main().Write([&](storage::Connection& connection) {
        // The condition on 0 makes the check and the binding one statement, so of two simultaneous
        // calls only one can bind the account. One that is already bound is left as it is, without
        // an error.
        connection.Update<User>("github_number=? where name=? and github_number=0", number, name);
    });
}

void Users::InitAdministratorPwd() {
    if (GetUser(kBuiltInAdministrator)) return;
    User user;
    user.name = kBuiltInAdministrator;
    user.password = Hash(flag_.initPassword);
    user.role = kAdministratorRole;
    user.enabled = true;
    try {
        const auto id =
            databases_.Main().Write([&](storage::Connection& connection) { return Insert(connection, user); });
        base::log::Info("Account {} created with id {}", kBuiltInAdministrator, id);
    } catch (const base::Error&) {
        if (!GetUser(kBuiltInAdministrator)) throw;  // else another process was faster
    }
}

// Must run inside the caller's write: when the name turns out to be taken, the exception also has
// to undo the project made just before. The account is passed by value because its project is
// filled in here.
std::int64_t Users::Insert(storage::Connection& connection, User user) {
    user.project = projects_.CreateProject(connection, user.name, kPersonalProject, true);
    try {
        return connection.Insert(user);
    } catch (const storage::DuplicateKey& error) {
        // Leaves the uniqueness of names to the database, which also settles two simultaneous
        // calls, and turns its error into one for people.
        throw base::Error(base::codes::kInvalidParams, "Username already exists", error.Cause());
    }
}

std::optional<User> Users::GetUser(std::string_view name) {
    return databases_.Main().Read(
        [&](storage::Connection& connection) { return connection.Find<User>("where name=?", name); });
}

std::optional<User> Users::GetUserById(std::int64_t id) {
    return databases_.Main().Read(
        [&](storage::Connection& connection) { return connection.Find<User>("where id=?", id); });
}

std::optional<User> Users::GetUserByGithubNumber(std::int64_t number) {
    return databases_.Main().Read(
        [&](storage::Connection& connection) { return connection.Find<User>("where github_number=?", number); });
}

bool HasUsers(storage::Database& database) {
    return database.Read([](storage::Connection& connection) {
        // One row is enough for the answer, so nothing is counted.
        return connection.Value<std::int64_t>("select id from `user` limit 1").has_value();
    });
}

Page<User> Users::GetUserList(std::string_view keyword, std::int64_t limit, std::int64_t offset, bool with_disabled) {
    const std::string pattern = storage::Containing(keyword);
    // The flag is turned around for "enabled>=?": without disabled accounts it binds true, with
    // them false.
    return FindPage(databases_.Main(), std::string(kMatching), limit, offset, !with_disabled, pattern, pattern);
}

Page<User> Users::SearchUsersToAsk(std::string_view project, std::string_view keyword, std::int64_t limit,
                                   std::int64_t offset) {
    const std::string pattern = storage::Containing(keyword);
    // Follows the same rule as GetUserToAsk, but in SQL. The values after the patterns are the
    // project, whether people outside it may be asked, and the project again. If that middle value
    // is true, the list of members no longer matters; those whom the project has removed stay
    // excluded either way.
    return FindPage(databases_.Main(),
                    std::string(kMatching) +
                        " and name not in (select member from removed_member where project_uuid=?) "
                        "and (? or name in (select member from project_member where project_uuid=?))",
                    limit, offset, true, pattern, pattern, project,
                    !flag_.isCloudQuenriftHost && !IsDeserted(databases_, project), project);
}

std::optional<User> Users::GetUserFor(std::string_view project, std::string_view name) {
    auto user = GetUser(name);
    // Goes on with the stored name rather than the given one, since the list of removed members is
    // kept by name.
    return user && user->enabled && !projects_.HasRemoved(project, user->name) ? std::move(user) : std::nullopt;
}

std::optional<User> Users::GetUserToAsk(std::string_view project, std::string_view name) {
    auto user = GetUserFor(project, name);
    // Members may be asked in any project, so the row is looked up first. An account that
    // GetUserFor didn't find is passed on as nothing.
    if (!user || projects_.GetProjectMemberRow(project, user->name)) return user;
    // Only for people who are not members. The hosted service refuses them without looking at the
    // project.
    return flag_.isCloudQuenriftHost || IsDeserted(databases_, project) ? std::nullopt : std::move(user);
}

std::vector<std::string> Users::GetTelegramIdsByNames(std::string_view project, const std::vector<std::string>& names) {
    std::vector<std::string> ids;
    // Names that are not found are left out, so the result can be shorter than the names and must
    // not be matched with them by position. A name given twice yields two entries.
    for (const std::string& name : names)
        if (auto user = GetUserFor(project, name)) ids.push_back(std::move(user->telegramId));
    return ids;
}

bool Users::IsAdministrator(std::string_view name) {
    const auto user = GetUser(name);
    return user && user->role == kAdministratorRole;
}

std::vector<std::string> Users::GetAdministrators() {
    return databases_.Main().Read([](storage::Connection& connection) {
        // Sorted by id, so the oldest accounts come first.
        return connection.List<std::string>("select name from `user` where role=? and enabled=? order by id",
                                            kAdministratorRole, true);
    });
}

std::string Users::Hash(std::string_view password) {
    std::string digest = passwords_.Hash(password);
    // The plain password is at hand only now. Comparing it here saves HasInitialPassword a
    // verification later.
    RememberInitial(digest, base::SameSecret(password, flag_.initPassword));
    return digest;
}

void Users::RememberInitial(const std::string& digest, bool is_initial) {
    // "no" is kept as well as "yes", since Find giving nothing has to mean that the answer is not
    // known.
    initial_.Keep(digest, is_initial ? "yes" : "no");
}

bool Users::HasPassword(const User& user, std::string_view password, Passwords::Queue queue) {
    if (!passwords_.Verify(password, user.password, queue)) return false;
    // The password has just proved to be the one behind this digest, so comparing it with the
    // setting answers for the digest, too.
    RememberInitial(user.password, base::SameSecret(password, flag_.initPassword));
    return true;
}

bool Users::HasInitialPassword(const User& user) {
    // Without a configured initial password nobody can have it, and nothing is verified or
    // remembered.
    if (flag_.initPassword.empty()) return false;
    if (const auto known = initial_.Find(user.password)) return *known == "yes";
    // Reached only when the digest is not in memory, for example after a restart or once its 24
    // hours are over.
    const bool is_initial = passwords_.Verify(flag_.initPassword, user.password);
    RememberInitial(user.password, is_initial);
    return is_initial;
}

std::optional<User> Users::Authenticate(std::string_view name, std::string_view password, std::string_view network) {
    // An unknown name goes on with an empty account instead of returning, so that a password is
    // verified for it as well. Returning early would answer faster and show which names exist.
    User user = GetUser(name).value_or(User());
    const auto queue = HasNetwork(user.networks, network) ? Passwords::Queue::Known : Passwords::Queue::Strangers;
    // The password comes first and the enabled state second, so that a disabled account takes the
    // same verification as any other.
    if (!HasPassword(user, password, queue) || !user.enabled) return std::nullopt;
    // Only after the password was right. Otherwise guessing would make a network known to the
    // account.
    RememberNetwork(user, network);
    if (!Passwords::IsOutdated(user.password)) return user;

    // A digest can't be converted, so it is renewed here, where the plain password is known to be
    // right.
    const std::string digest = Hash(password);
    const bool replaced = databases_.Main().Write([&](storage::Connection& connection) {
        // Also asks for the old digest: if the password was changed since the account was read,
        // this must not put the former one back.
        return connection.Update<User>("password=? where id=? and password=?", digest, user.id, user.password) > 0;
    });
    // A concurrent sign-in or password change has replaced the digest: check again.
    if (!replaced) return Authenticate(name, password, network);
    // The returned account has to carry the digest that is now stored, or a PasswordMark made from
    // it would not match the next one.
    user.password = digest;
    return user;
}

void Users::RememberNetwork(const User& user, std::string_view network) {
    const std::string networks = WithNetwork(user.networks, network);
    // Most sign-ins come from a known network and need no write.
    if (networks == user.networks) return;
    databases_.Main().Write(
        [&](storage::Connection& connection) { connection.Update<User>("networks=? where id=?", networks, user.id); });
}

void Users::UpdatePassword(std::string_view name, std::string_view password) {
    const std::string digest = Hash(password);
    databases_.Main().Write([&](storage::Connection& connection) {
        // No updated row means that nobody has this name. The exception leaves the write.
        if (connection.Update<User>("password=? where name=?", digest, name) == 0)
            throw base::Error(base::codes::kNotExist);
    });
}

void Users::UpdatePassword(std::string_view name, std::string_view password, std::string_view telegram_id) {
    const std::string digest = Hash(password);
    databases_.Main().Write([&](storage::Connection& connection) {
        // Both columns change in one statement, so the new password is never stored without the
        // new binding.
        if (connection.Update<User>("password=?, telegram_id=? where name=?", digest, telegram_id, name) == 0)
            throw base::Error(base::codes::kNotExist);
    });
}

void Users::SetTelegramId(std::string_view name, std::string_view telegram_id) {
    databases_.Main().Write([&](storage::Connection& connection) {
        if (connection.Update<User>("telegram_id=? where name=?", telegram_id, name) == 0)
            throw base::Error(base::codes::kNotExist);
    });
}

void Users::EnableUser(const User& user, std::optional<bool> wanted) {
    databases_.Main().Write([&](storage::Connection& connection) {
        // No updated row may also mean that the account already was in the wanted state. Only when
        // the count finds no such id either is it unknown.
        if (connection.Update<User>("enabled=? where id=?", wanted.value_or(!user.enabled), user.id) == 0 &&
            connection.Count<User>("where id=?", user.id) == 0)
            throw base::Error(base::codes::kNotExist);
    });
}

void Users::DeleteUser(const std::vector<std::int64_t>& ids) {
    // One write for all ids: if one deletion throws, none of them is kept.
    databases_.Main().Write([&](storage::Connection& connection) {
        for (const std::int64_t id : ids) {
            // Memberships go by name, so the name has to be read before the row is deleted. An id
            // given twice finds nothing the second time and is skipped.
            const auto user = connection.Find<User>("where id=?", id);
            if (!user || !IsDeletable(user->name)) continue;
            projects_.DeleteProjectsOf(connection, user->name);
            connection.Delete<ProjectMember>("where member=?", user->name);
            connection.Delete<RemovedMember>("where member=?", user->name);
            connection.Delete<User>("where id=?", id);
            // The name is recorded within the same write, so no deletion is stored without its
            // record.
            DeletedUser deleted{.name = user->name};
            connection.Insert(deleted);
        }
    });
}

}  // namespace accounts
