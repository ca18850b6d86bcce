#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "storage/database.h"

namespace accounts {

// A setting that people change while the server runs, or an internal marker of the server.
struct Config {
    std::int64_t id = 0;
    std::string project;
    std::string user;
    std::string key;
    std::string value;
    bool enabled = false;
    base::Time createAt;
    base::Time updateAt;

    static storage::Layout Table();
};
BOOST_DESCRIBE_STRUCT(Config, (), (id, project, user, key, value, enabled, createAt, updateAt))

class Configs {
public:
    explicit Configs(storage::Databases& databases) : databases_(databases) {}

    // Whether programs that press keys for workflows may do so, on the whole server.
    bool GetKeyboardRPAConfig();
    void AddOrUpdateKeyboardRPAConfig(bool enabled);

    // The operator sets this by hand to prevent further imports of example workflows.
    bool HasExamplesImported();

    // In place of one with the same project, user and key.
    static void Set(storage::Connection& connection, const Config& config);

    // The server's internal markers, read and written as part of a larger transaction.
    static std::string GetMark(storage::Connection& connection, std::string_view key);  // "" when there is none
    static void SetMark(storage::Connection& connection, const std::string& key, const std::string& value);

private:
    storage::Databases& databases_;
};

}  // namespace accounts
