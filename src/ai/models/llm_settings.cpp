#include "ai/models/llm_settings.h"

#include <fmt/format.h>

#include <algorithm>
#include <tuple>

#include "accounts/credentials/credential_kinds.h"
#include "accounts/credentials/credentials.h"
#include "ai/models/providers.h"
#include "base/reason.h"

namespace ai {
namespace {

constexpr const char* kTemplate = "llm-apikey";

auto ChoicesOf(const LLMProvider& row) {
    return std::tie(row.defaultModel, row.visionModel, row.fastModel, row.maxOutputTokens);
}

// The parameters of a credential; nothing when they can't be read.
std::optional<AgentLLMCredential> Decode(const accounts::Credential& credential) {
    if (credential.parameters.empty()) return std::nullopt;
    const auto key = accounts::ReadParameters<LLMApiKey>(
        accounts::CheckedParameters(credential.template_, json::Parse(credential.parameters), false));
    return AgentLLMCredential{credential.id, key.apiKey, key.product, key.temperature};
}

bool IsUsable(const AgentLLMCredential& credential) {
    const Provider* const provider = FindProvider(credential.product);
    return !credential.apiKey.empty() || (provider && !provider->needsKey);
}

[[noreturn]] void ThrowNoCredential(std::string message) {
    base::ThrowInternal(std::move(message), base::Because("no_credential").At("cred"));
}

// The row becomes the project's newest, whatever the clocks of the processes say.
void MakeNewest(storage::Connection& connection, const LLMProvider& row) {
    const auto newest = connection.Value<base::Time>(
        "select max(update_at) from llm_provider where project=? and id<>?", row.project, row.id);
    const base::Time time = std::max(base::Now(), newest.value_or(base::Time()) + std::chrono::milliseconds(1));
    connection.Execute("update llm_provider set update_at=? where id=?", time, row.id);
}

// It stands where it stood, or behind all others.
void KeepPlace(storage::Connection& connection, const LLMProvider& row, const std::optional<LLMProvider>& old) {
    const auto oldest = connection.Value<base::Time>(
        "select min(update_at) from llm_provider where project=? and id<>?", row.project, row.id);
    if (!old && !oldest) return MakeNewest(connection, row);
    const base::Time time = old ? old->updateAt : *oldest - std::chrono::milliseconds(1);
    connection.Execute("update llm_provider set update_at=? where id=?", time, row.id);
}

}  // namespace

std::vector<LLMProvider> LLMSettings::GetLLMSetting(const std::string& project) {
    return databases_.Main().Read([&](storage::Connection& connection) {
        return connection.Select<LLMProvider>("where project=? order by update_at desc, id desc", project);
    });
}

std::optional<LLMProvider> LLMSettings::GetLLMSetting(const std::string& project, const std::string& provider) {
    return databases_.Main().Read([&](storage::Connection& connection) {
        return connection.Find<LLMProvider>("where project=? and provider=?", project, provider);
    });
}

void LLMSettings::ModifyLLMSetting(const std::string& project, const std::vector<LLMProvider>& rows, bool chooses) {
    const auto save = [&](storage::Connection& connection) {
        for (LLMProvider row : rows) {
            row.project = project;
            row.maxOutputTokens = std::max<std::int64_t>(0, row.maxOutputTokens);
            const auto old = connection.Find<LLMProvider>("where project=? and provider=?", project, row.provider);
            if (old && rows.size() > 1 && ChoicesOf(*old) == ChoicesOf(row)) continue;
            row.id = old ? old->id : 0;
            if (old) connection.Save(row, "where id=?", row.id);
            else connection.Insert(row);
            if (chooses) MakeNewest(connection, row);
            else KeepPlace(connection, row, old);
        }
    };
    try {
        databases_.Main().Write(save);
    } catch (const storage::DuplicateKey&) {
        databases_.Main().Write(save);  // another caller has just stored the provider's first row
    }
}

std::optional<AgentLLMCredential> LLMSettings::FindCredential(const std::string& project, const std::string& provider) {
    std::optional<AgentLLMCredential> first;
    for (const accounts::Credential& credential : credentials_.GetCreditsByTemplate(project, kTemplate)) {
        auto key = Decode(credential);
        if (!key || !IsUsable(*key) || (!provider.empty() && key->product != provider)) continue;
        if (!provider.empty() || credential.default_) return key;
        if (!first) first = std::move(key);
    }
    return first;
}

AgentLLMCredential LLMSettings::GetLLMCredential(const std::string& project, const std::string& provider) {
    if (auto found = FindCredential(project, provider)) return std::move(*found);
    ThrowNoCredential(provider.empty() ? "no LLM credential found"
                                       : fmt::format("no LLM credential found for provider \"{}\"", provider));
}

std::map<std::string, std::string> LLMSettings::GetAllLLMCredentialMasked(const std::string& project) {
    std::map<std::string, std::string> masked;
    for (const accounts::Credential& credential : credentials_.GetCreditsByTemplate(project, kTemplate)) {
        const auto key = Decode(credential);
        if (!key) continue;
        const std::string& text = key->apiKey;
        masked.emplace(key->product,
                       text.size() > 8 ? text.substr(0, 4) + "****" + text.substr(text.size() - 4) : "****");
    }
    return masked;
}

ResolvedLLM LLMSettings::Resolve(const std::string& project) {
    ResolvedLLM llm;
    if (const auto settings = GetLLMSetting(project); !settings.empty()) {
        llm.hasSetting = true;
        llm.product = settings.front().provider;
        llm.model = settings.front().defaultModel;
    }
    if (const auto credential = FindCredential(project, llm.product)) {
        llm.hasCred = true;
        llm.product = credential->product;
        llm.apiKey = credential->apiKey;
        llm.credentialId = credential->id;
    }
    return llm;
}

ResolvedLLM LLMSettings::ResolveProjectLLM(const std::string& project) {
    ResolvedLLM llm = Resolve(project);
    if (!llm.hasCred) ThrowNoCredential("no LLM credential found");
    if (llm.model.empty()) llm.model = "auto";
    return llm;
}

ProjectLLMStatus LLMSettings::CheckProjectLLMReady(const std::string& project) {
    const ResolvedLLM llm = Resolve(project);
    return {llm.hasCred, llm.hasSetting, llm.product, llm.model};
}

void LLMSettings::QuickSetupLLM(const std::string& project, const std::string& user, const std::string& product,
                                const std::string& api_key, const std::string& model) {
    if (product.empty()) base::ThrowInvalid("product is required");
    try {
        if (!api_key.empty()) SetKey(project, user, product, api_key);
    } catch (const base::Error& error) {
        base::ThrowInternal(fmt::format("create credential failed: {}", error.what()));
    }
    const Provider* const provider = FindProvider(product);
    LLMProvider row;
    row.provider = product;
    row.defaultModel = model;
    if (provider) {
        if (model.empty()) row.defaultModel = provider->defaultModel;
        row.visionModel = provider->visionModel;
        row.fastModel = provider->fastModel;
    }
    if (row.defaultModel.empty()) return;
    try {
        if (const auto old = GetLLMSetting(project, product)) row.maxOutputTokens = old->maxOutputTokens;
        ModifyLLMSetting(project, {row});
    } catch (const base::Error& error) {
        base::ThrowInternal(fmt::format("set model failed: {}", error.what()));
    }
}

void LLMSettings::SetKey(const std::string& project, const std::string& user, const std::string& product,
                         const std::string& api_key) {
    const auto known = FindCredential(project, product);
    std::optional<accounts::Credential> credential;
    if (known) credential = credentials_.GetCreditByIdAndUser(project, known->id);
    json::Object parameters;
    if (credential) {
        parameters = json::Parse(credential->parameters).get_object();
    } else {
        const Provider* const provider = FindProvider(product);
        credential.emplace();
        credential->project = project;
        credential->template_ = kTemplate;
        credential->name = fmt::format("{} API Key", provider ? provider->name : product);
    }
    parameters["api_key"] = api_key;
    parameters["product"] = product;
    credential->user = user;
    credential->default_ = true;
    credential->parameters = json::Text(parameters);
    if (credential->id > 0) credentials_.UpdateCreditTrans(std::move(*credential));
    else credentials_.AddCred(std::move(*credential));
}

}  // namespace ai
