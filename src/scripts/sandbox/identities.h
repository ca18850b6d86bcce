#pragma once

#include <cstdint>
#include <mutex>
#include <string>
#include <string_view>
#include <unordered_map>
#include <vector>

#include "storage/database.h"

namespace scripts {

// The system user that runs the scripts of one name, which is a project's.
struct LinuxUserNamespace {
    std::int64_t id = 0;
    std::string user;
    std::string uid;
    std::string seq;  // how many ids were skipped because they were taken
    base::Time createAt;

    static storage::Layout Table();
};
BOOST_DESCRIBE_STRUCT(LinuxUserNamespace, (), (id, user, uid, seq, createAt))

// Gives each name a system user of its own permanently.
class Identities {
public:
    explicit Identities(storage::Databases& databases) : databases_(databases) {}

    std::uint32_t GetLinuxUserId(const std::string& name);
    // All names that have one.
    std::vector<LinuxUserNamespace> All();

private:
    std::uint32_t Record(const std::string& name);

    storage::Databases& databases_;
    std::mutex mutex_;
    std::unordered_map<std::string, std::uint32_t> known_;
};

// Where the search for a free user begins: a number from 1,000,000 to 9,999,999 that follows from the name.
std::uint32_t GetValidLinuxUid(std::string_view text);

}  // namespace scripts
