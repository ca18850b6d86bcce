#pragma once

#include <cstdint>
#include <string>

#include "storage/record.h"

namespace accounts {

// A named value of a project, which the parameters of its workflows' nodes may read.
struct EnvVariable {
    std::int64_t id = 0;
    std::string user;  // who created it
    std::string project;
    std::string key;
    std::string type;  // "boolean", "string" or "number"
    std::string value;
    base::Time createAt;
    base::Time updateAt;

    static constexpr json::KeyName kJsonNames[] = {{"project", "Project"}};
    static storage::Layout Table();
};
BOOST_DESCRIBE_STRUCT(EnvVariable, (), (id, user, project, key, type, value, createAt, updateAt))

}  // namespace accounts
