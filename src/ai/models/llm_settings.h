#pragma once

#include <cstdint>
#include <map>
#include <optional>
#include <string>
#include <vector>

#include "ai/models/llm_provider.h"
#include "storage/database.h"

namespace accounts {
class Credentials;
}

namespace ai {

// The parameters of a credential for a provider's models.
struct LLMApiKey {
    std::string apiKey;
    std::string product;     // the provider: "openai", "qwen", ...
    double temperature = 0;  // 0: the model's own

    static constexpr json::Keys kJsonKeys = json::Keys::Snake;
};
BOOST_DESCRIBE_STRUCT(LLMApiKey, (), (apiKey, product, temperature))

// A key for a provider, as a project keeps it among its credentials.
struct AgentLLMCredential {
    std::int64_t id = 0;
    std::string apiKey;
    std::string product;  // the provider
    double temperature = 0;
};

// What a project has settled about language models.
struct ResolvedLLM {
    std::string product;
    std::string model;
    std::string apiKey;
    bool hasCred = false;
    bool hasSetting = false;
    std::int64_t credentialId = 0;
};

struct ProjectLLMStatus {
    bool ready = false;  // there is a key
    bool hasModelSetting = false;
    std::string provider;
    std::string model;
};

// Which providers and models the projects use, and with which keys. The row that was chosen last names the project's
// provider.
class LLMSettings {
public:
    LLMSettings(storage::Databases& databases, accounts::Credentials& credentials)
        : databases_(databases), credentials_(credentials) {}

    // The provider chosen last comes first.
    std::vector<LLMProvider> GetLLMSetting(const std::string& project);
    std::optional<LLMProvider> GetLLMSetting(const std::string& project, const std::string& provider);
    // Stores all or none. A single row counts as chosen; of several only those that differ from what is stored, since
    // forms send them all. Unless it `chooses`, the project's provider stays the same one, if there is one.
    void ModifyLLMSetting(const std::string& project, const std::vector<LLMProvider>& rows, bool chooses = true);

    // The newest key for this provider, or for the project's default one if it is "". Throws Error when there is none.
    AgentLLMCredential GetLLMCredential(const std::string& project, const std::string& provider);
    // By provider, with only the ends of the keys.
    std::map<std::string, std::string> GetAllLLMCredentialMasked(const std::string& project);

    // Names "auto" where no model was chosen. Throws Error when there is no key for the project's provider.
    ResolvedLLM ResolveProjectLLM(const std::string& project);
    ProjectLLMStatus CheckProjectLLMReady(const std::string& project);

    // Stores a provider's key (unless it is "") and makes the provider the project's. Without a model it takes the
    // built-in ones.
    void QuickSetupLLM(const std::string& project, const std::string& user, const std::string& product,
                       const std::string& api_key, const std::string& model);

private:
    ResolvedLLM Resolve(const std::string& project);
    std::optional<AgentLLMCredential> FindCredential(const std::string& project, const std::string& provider);
    void SetKey(const std::string& project, const std::string& user, const std::string& product,
                const std::string& api_key);

    storage::Databases& databases_;
    accounts::Credentials& credentials_;
};

}  // namespace ai
