/*
 * Ties a browser's cookie to an account. Signing in stores the account's name, id and password
 * mark in a new session, and each later lookup compares these with the account as it is now.
 * Accounts are remembered for a few seconds to spare reads, so a mismatch is checked against a
 * fresh read before the session is removed. One mutex guards the remembered accounts.
 */
#include "api/frame/authentication/sessions.h"

#include <ctime>

#include "accounts/sign_in.h"
#include "accounts/users.h"
#include "base/log/log.h"
#include "state/unavailable.h"

namespace api {

namespace {

constexpr char kCookie[] = "quenrift_uid";
constexpr std::chrono::seconds kAccountTtl{3};
// Bounds the memory, since names without an account are remembered too.
constexpr std::size_t kMaxAccounts = 10'000;

// With 0 seconds, Expires becomes the start of 1970 and Max-Age 0, which makes the browser drop
// the cookie.
std::string CookieText(const std::string& value, int seconds, bool secure) {
    const std::time_t until = seconds > 0 ? std::time(nullptr) + seconds : 0;
    std::tm utc;
    gmtime_r(&until, &utc);
    // The date takes 29 characters and a closing zero.
    char expires[40];
    std::strftime(expires, sizeof expires, "%a, %d %b %Y %H:%M:%S GMT", &utc);
    return std::string(kCookie) + "=" + value + "; Path=/; Expires=" + expires +
           "; Max-Age=" + std::to_string(seconds) + "; HttpOnly; SameSite=Lax" + (secure ? "; Secure" : "");
}

// An unreadable session counts as absent, so that its browser can still sign in. An outage signs nobody out.
std::optional<SessionValues> Read(SessionStore& store, const std::string& session) {
    try {
        return store.Find(session);
    } catch (const state::Unavailable&) {
        throw;
    } catch (const std::exception& error) {
        base::log::Error("SessionStart {}", error.what());
        return std::nullopt;
    }
}

}  // namespace

// An unreadable session gives nullopt but isn't removed; one that no longer fits its account is.
std::optional<std::string> Sessions::FindUser(const std::string& session) {
    const auto values = Read(store_, session);
    if (!values) return std::nullopt;
    // A missing value reads as "", which can't equal an account's id, so such a session doesn't
    // match.
    const auto value = [&](const char* name) {
        const auto found = values->find(name);
        return found == values->end() ? std::string() : found->second;
    };
    const std::string user = value("user");
    const auto matches = [&](const Account& account) {
        return account.enabled && std::to_string(account.id) == value("userId") &&
               account.passwordMark == value("passwordMark");
    };
    // The remembered account may be up to three seconds old. Right after a new password the
    // session can already hold the new mark while memory has the old one; the second look reads
    // the account again and keeps the user signed in.
    if (matches(Look(user)) || matches(Look(user, true))) return user;
    store_.Remove(session);
    return std::nullopt;
}

// An unknown user counts as disabled, because Look then returns an account with its defaults.
bool Sessions::IsEnabled(const std::string& user) { return Look(user).enabled; }

void Sessions::SignIn(const accounts::User& user, const Caller& caller, const Reply& reply) {
    if (!caller.session.empty()) store_.Remove(caller.session);
    const std::string session = store_.Create(
        {{"user", user.name}, {"userId", std::to_string(user.id)}, {"passwordMark", accounts::PasswordMark(user)}});
    SendCookie(session, caller.secure, reply);
}

void Sessions::SignOut(const Caller& caller, const Reply& reply) {
    if (!caller.session.empty()) store_.Remove(caller.session);
    reply.SetHeader("Set-Cookie", CookieText("", 0, caller.secure));
}

// Call this once the new password is stored, since the mark is made from the account as read here.
// The user's other sessions keep the old mark and fail at their next lookup.
void Sessions::KeepAfterNewPassword(const Caller& caller) {
    const auto user = users_.GetUser(caller.user);
    if (!user) return;
    if (!caller.session.empty()) store_.Change(caller.session, {{"passwordMark", accounts::PasswordMark(*user)}});
    Recheck(caller.user);
}

void Sessions::Recheck(const std::string& user) {
    std::lock_guard lock(mutex_);
    accounts_.erase(user);
}

void Sessions::SendCookie(const std::string& session, bool secure, const Reply& reply) {
    reply.SetHeader("Set-Cookie", CookieText(session, kSessionSeconds, secure));
}

// The check of the form comes here, so that other texts never reach a store as an id.
std::string Sessions::ReadCookie(const http::Request& request) {
    const std::string_view id = request.Cookie(kCookie);
    return IsSessionId(id) ? std::string(id) : std::string();
}

// With `again` the remembered account is passed over but still replaced. The lock isn't held
// during the read, so a slow one doesn't hold up other users.
Sessions::Account Sessions::Look(const std::string& name, bool again) {
    const auto now = Clock::now();
    if (!again) {
        std::lock_guard lock(mutex_);
        const auto known = accounts_.find(name);
        if (known != accounts_.end() && now - known->second.read < kAccountTtl) return known->second;
    }
    Account account;
    // This is the time before the read, so a slow read shortens the time an account is remembered
    // and never prolongs it.
    account.read = now;
    if (const auto user = users_.GetUser(name)) {
        account.id = user->id;
        account.enabled = user->enabled;
        account.passwordMark = accounts::PasswordMark(*user);
    }
    std::lock_guard lock(mutex_);
    // Dropping all of them costs no more than reading the accounts again.
    if (accounts_.size() >= kMaxAccounts) accounts_.clear();
    accounts_[name] = account;
    return account;
}

}  // namespace api
