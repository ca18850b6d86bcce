#include "accounts/projects/api_keys.h"

#include "accounts/projects/project.h"
#include "base/crypto/crypto.h"

namespace accounts {

ApiKeys::Pair ApiKeys::GenerateApiKey() {
    return {.secretId = "AKID" + base::RandomHex(16), .secretKey = base::RandomHex(32)};
}

ApiKey ApiKeys::CreateDefaultApiKey(storage::Connection& connection, std::string_view project, std::string_view user) {
    Pair pair = GenerateApiKey();
    ApiKey key;
    key.project = project;
    key.user = user;
    key.name = "Default API Key";
    key.secretId = std::move(pair.secretId);
    key.secretKey = std::move(pair.secretKey);
    key.id = Insert(connection, key);
    return key;
}

std::optional<ApiKey> ApiKeys::GetApiKeyBySecretId(std::string_view secret_id) {
    return Open(databases_.Main().Read(
        [&](storage::Connection& connection) { return connection.Find<ApiKey>("where secret_id=?", secret_id); }));
}

std::optional<ApiKey> ApiKeys::ValidateApiKey(std::string_view secret_id) {
    auto key = GetApiKeyBySecretId(secret_id);
    if (key && !key->enabled) return std::nullopt;
    return key;
}

std::optional<ApiKey> ApiKeys::GetFirstEnabledApiKey(std::string_view project) {
    const auto first = [&](storage::Connection& connection) {
        return connection.Find<ApiKey>("where project=? and enabled=? order by id limit 1", project, true);
    };
    if (auto key = databases_.Main().Read(first)) return Open(std::move(key));

    return databases_.Main().Write([&](storage::Connection& connection) -> std::optional<ApiKey> {
        if (connection.Count<ApiKey>("where project=?", project) > 0) return Open(first(connection));
        const auto owner = connection.Find<Project>("where uuid=?", project);
        if (!owner) return std::nullopt;
        return CreateDefaultApiKey(connection, project, owner->user);
    });
}

std::int64_t ApiKeys::Insert(storage::Connection& connection, ApiKey key) const {
    key.secretKey = base::AesEncrypt(flag_.credentialKey, key.secretKey);
    return connection.Insert(key);
}

std::optional<ApiKey> ApiKeys::Open(std::optional<ApiKey> key) const {
    if (key) key->secretKey = base::AesDecrypt(flag_.credentialKey, key->secretKey);
    return key;
}

bool ApiKeys::HadProject(std::string_view project) {
    return databases_.Main().Read(
        [&](storage::Connection& connection) { return connection.Count<ApiKey>("where project=?", project) > 0; });
}

}  // namespace accounts
