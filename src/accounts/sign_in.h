#pragma once

#include <string>
#include <string_view>

#include "accounts/users.h"
#include "state/cache.h"

namespace accounts {

// Tells an old password from a new one without giving its digest away.
std::string PasswordMark(const User& user);

// The password check at sign-in. Ten failures within ten minutes lock their caller out for an hour, a hundred within a
// day for thirty days.
class SignIn {
public:
    SignIn(Users& users, state::Cache& cache) : users_(users), cache_(cache) {}

    // Whose attempts count together. Strangers who call from one address (of IPv6: one network) are one caller. An
    // account that has signed in from there before is a caller of its own, and another one with each new password: no
    // colleague's mistakes lock it out.
    std::string CallerOf(std::string_view name, const std::string& client);
    // For a new password that an administrator hands out: all strangers begin anew, since its owner may be one of them.
    // Nobody else may cause this, or it would give those who guess further attempts.
    void ForgetStrangers();

    // `client` is the caller's address without a port. Returns the account, whose own `name` is the one to go on with.
    // Throws Error (invalidParams) whose text is for the caller.
    User CheckPassword(std::string_view name, std::string_view password, const std::string& client);

private:
    Users& users_;
    state::Cache& cache_;
};

}  // namespace accounts
