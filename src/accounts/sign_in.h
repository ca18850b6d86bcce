#pragma once

#include <string>
#include <string_view>

#include "accounts/users.h"
#include "state/cache.h"

namespace accounts {

// The password check at sign-in. Ten failures from one address (of IPv6: one network) within ten minutes lock it out
// for an hour, a hundred within a day for thirty days.
class SignIn {
public:
    SignIn(Users& users, state::Cache& cache) : users_(users), cache_(cache) {}

    // `client` is the caller's address without a port. Returns the account, whose own `name` is the one to go on with.
    // Throws Error (invalidParams) whose text is for the caller.
    User CheckPassword(std::string_view name, std::string_view password, const std::string& client);

private:
    Users& users_;
    state::Cache& cache_;
};

}  // namespace accounts
