#pragma once

#include <chrono>
#include <cstdint>
#include <mutex>
#include <optional>
#include <string>
#include <unordered_map>

#include "api/frame/authentication/session_store.h"
#include "api/frame/caller.h"
#include "api/frame/reply.h"

namespace accounts {
struct User;
class Users;
}  // namespace accounts

namespace api {

// Who is signed in. A session is valid only while its account is as it was at sign-in: deleting or disabling the
// account, or changing its password, ends the session within seconds.
class Sessions {
public:
    Sessions(SessionStore& store, accounts::Users& users) : store_(store), users_(users) {}

    // The name of the session's user.
    std::optional<std::string> FindUser(const std::string& session);
    bool IsEnabled(const std::string& user);

    // Starts a session under a new id, which prevents session fixation, and ends the caller's old one.
    void SignIn(const accounts::User& user, const Caller& caller, const Reply& reply);
    void SignOut(const Caller& caller, const Reply& reply);
    // Lets the caller's session, and no other, go on after a change of password.
    void KeepAfterNewPassword(const Caller& caller);
    // Call after an account has changed, so that its sessions are revalidated at once instead of within seconds.
    void Recheck(const std::string& user);

    // Sends the cookie (again), valid for one day from now.
    static void SendCookie(const std::string& session, bool secure, const Reply& reply);
    // The id that the browser sent, "" without a valid one.
    static std::string ReadCookie(const http::Request& request);

private:
    using Clock = std::chrono::steady_clock;

    struct Account {
        std::int64_t id = 0;  // 0: no such account
        bool enabled = false;
        std::string passwordMark;
        Clock::time_point read;
    };

    Account Look(const std::string& user, bool again = false);

    SessionStore& store_;
    accounts::Users& users_;
    std::mutex mutex_;
    std::unordered_map<std::string, Account> accounts_;
};

}  // namespace api
