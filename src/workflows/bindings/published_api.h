#pragma once

#include <cstdint>
#include <string>

#include "storage/record.h"

namespace workflows {

// The address under which outside programs call a workflow, and who may call it.
struct API {
    std::int64_t id = 0;
    std::int64_t workflowId = -1;
    std::string name;
    std::string project;
    std::string user;
    std::string loginVerification;  // "None", "Token" or "Password"
    std::string headerToken;
    std::string headerUser;
    std::string headerPassword;
    std::string module;
    std::string function;
    std::string method;
    std::string whitelistIps;  // separated by ";"; empty admits all
    bool enabled = false;      // as the workflow is
    base::Time createAt;
    base::Time updateAt;

    // No word at all means "None", which can't be meant beside a token or a password.
    bool HasValidVerification() const {
        if (loginVerification.empty()) return headerToken.empty() && headerPassword.empty();
        return loginVerification == "None" || loginVerification == "Token" || loginVerification == "Password";
    }

    static storage::Layout Table();
};
BOOST_DESCRIBE_STRUCT(API, (),
                      (id, workflowId, name, project, user, loginVerification, headerToken, headerUser, headerPassword,
                       module, function, method, whitelistIps, enabled, createAt, updateAt))

}  // namespace workflows
