#pragma once

#include <cstdint>
#include <string>

#include "storage/record.h"

namespace accounts {

// Lets a caller act in one project by signing each request. In memory `secretKey` is the secret itself, in the table it
// is encrypted; it never goes into an answer or the log.
struct ApiKey {
    static constexpr json::Keys kJsonKeys = json::Keys::Snake;

    std::int64_t id = 0;
    std::string project;
    std::string user;
    std::string name;
    std::string secretId;
    std::string secretKey;
    bool enabled = true;
    base::Time createAt;
    base::Time updateAt;

    static storage::Layout Table();
};
BOOST_DESCRIBE_STRUCT(ApiKey, (), (id, project, user, name, secretId, secretKey, enabled, createAt, updateAt))

}  // namespace accounts
