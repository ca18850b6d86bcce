#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "accounts/projects/api_key.h"
#include "config/settings.h"
#include "storage/database.h"

namespace accounts {

class ApiKeys {
public:
    ApiKeys(storage::Databases& databases, const config::CmdFlag& flag) : databases_(databases), flag_(flag) {}

    struct Pair {
        std::string secretId;
        std::string secretKey;
    };
    static Pair GenerateApiKey();

    // The key that every project has from its beginning, as a part of the transaction that makes the project.
    ApiKey CreateDefaultApiKey(storage::Connection& connection, std::string_view project, std::string_view user);

    std::optional<ApiKey> GetApiKeyBySecretId(std::string_view secret_id);
    // The key when it exists and is enabled: only then may it sign requests.
    std::optional<ApiKey> ValidateApiKey(std::string_view secret_id);
    // The oldest enabled key. A project without any key gets its default one; one whose keys are disabled does not.
    std::optional<ApiKey> GetFirstEnabledApiKey(std::string_view project);
    // Whether there is such a project, or was one: its keys stay.
    bool HadProject(std::string_view project);

private:
    std::int64_t Insert(storage::Connection& connection, ApiKey key) const;
    std::optional<ApiKey> Open(std::optional<ApiKey> key) const;

    storage::Databases& databases_;
    const config::CmdFlag& flag_;
};

}  // namespace accounts
