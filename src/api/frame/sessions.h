#pragma once

#include <chrono>
#include <cstdint>
#include <mutex>
#include <optional>
#include <string>
#include <unordered_map>

#include "api/frame/caller.h"
#include "api/frame/reply.h"
#include "api/frame/session_store.h"

namespace accounts {
struct User;
class Users;
}  // namespace accounts

namespace api {

// Who is signed in. A session counts only as long as its account stands as it was at the sign-in: deleted, disabled or
// with a new password, it ends the session within seconds.
class Sessions {
public:
    Sessions(SessionStore& store, accounts::Users& users) : store_(store), users_(users) {}

    // The name of the session's user.
    std::optional<std::string> FindUser(const std::string& session);
    bool IsEnabled(const std::string& user);

    // Starts a session under a new id, so that nobody can plant one beforehand, and ends the caller's old one.
    void SignIn(const accounts::User& user, const Caller& caller, const Reply& reply);
    void SignOut(const Caller& caller, const Reply& reply);
    // Lets the caller's session, and no other, go on after a change of password.
    void KeepAfterNewPassword(const Caller& caller);
    // An account was changed: its sessions are judged anew at once, not just within seconds.
    void Recheck(const std::string& user);

    // Sends the cookie (again) with a fresh day to live.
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
