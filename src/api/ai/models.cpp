/*
 * Registers four POST routes on a project's language models: reading the provider settings, saving
 * them, checking a stored key and listing models. The same four fields, taken from a stored row by
 * SettingOf, serve as the answer, as the basis of a version and as the stored side of a
 * comparison. A save runs in one turn per project, compares every sent version before it writes
 * anything, and ends with the reading handler when versions were sent. The other two routes store
 * nothing here and go out to the providers with a key or an address.
 */
#include "api/ai/models.h"

#include "accounts/credentials/credentials.h"
#include "ai/models/key_check.h"
#include "ai/models/llm_settings.h"
#include "ai/models/model_error.h"
#include "ai/models/model_lists.h"
#include "api/frame/routes.h"
#include "base/log/log.h"

namespace api {

namespace {

// A provider's version is computed from just these fields, so a new one changes the versions and
// must also be added to the description below and to SettingOf.
struct ProviderSetting {
    std::string defaultModel;
    std::string visionModel;
    std::string fastModel;
    std::int64_t maxOutputTokens = 0;
};
BOOST_DESCRIBE_STRUCT(ProviderSetting, (), (defaultModel, visionModel, fastModel, maxOutputTokens))

struct ProviderSettings {
    std::map<std::string, ProviderSetting> providers;
    // Each provider has a version of its own, so that people can change different ones at once.
    std::map<std::string, std::string> versions;
    bool choose = true;  // false: the project's provider stays the same one
};
BOOST_DESCRIBE_STRUCT(ProviderSettings, (), (providers, versions, choose))

struct ModelListRequest {
    std::string llm;
    // Read for "kimi" and "openrouter" only; the other values of llm use serverUrl instead.
    std::int64_t credId = 0;
    std::string serverUrl;
};
BOOST_DESCRIBE_STRUCT(ModelListRequest, (), (llm, credId, serverUrl))

struct KeyCheckRequest {
    std::int64_t credId = 0;
};
BOOST_DESCRIBE_STRUCT(KeyCheckRequest, (), (credId))

ProviderSetting SettingOf(const ai::LLMProvider& row) {
    // Filled by position, and the first three are all strings, so a swap would compile and go
    // unnoticed.
    return {row.defaultModel, row.visionModel, row.fastModel, row.maxOutputTokens};
}

}  // namespace

void ModelApi::Register(Routes& routes) {
    // The provider that the project uses comes first.
    const auto settings = [this](const Caller& caller) {
        // Rows go in as they are read, because their order tells which provider is in use.
        json::Object providers;
        json::Object versions;
        for (const ai::LLMProvider& row : settings_.GetLLMSetting(caller.project)) {
            providers.emplace(row.provider, json::ToValue(SettingOf(row)));
            versions.emplace(row.provider, VersionOf(SettingOf(row)));
        }
        return Ok(json::Object{{"providers", std::move(providers)}, {"currentVersions", std::move(versions)}});
    };
    routes.Post("/user/get_llm_setting", Right::Read, settings);

    routes.Post("/user/set_llm_setting", {Right::Write, Body::JsonWithCause},
                [=, this](const Caller& caller, const ProviderSettings& request, const VersionedSave& save) {
                    // Held until the handler returns, so that the comparisons, the write and the
                    // reading afterwards belong to one turn of this project.
                    const auto turn = save.Turn("models/" + caller.project);
                    std::vector<ai::LLMProvider> rows;
                    for (const auto& [provider, setting] : request.providers) {
                        const auto version = request.versions.find(provider);
                        const auto stored = settings_.GetLLMSetting(caller.project, provider);
                        // A provider is compared only if it has a stored row and a version was
                        // sent for it. With providers kimi and openrouter but a version for kimi
                        // alone, openrouter is saved uncompared.
                        if (stored && version != request.versions.end())
                            save.CheckVersion(version->second, setting, SettingOf(*stored));
                        rows.push_back({.provider = provider,
                                        .defaultModel = setting.defaultModel,
                                        .visionModel = setting.visionModel,
                                        .fastModel = setting.fastModel,
                                        .maxOutputTokens = setting.maxOutputTokens});
                    }
                    // Comes after the whole loop, so a conflict thrown for the last provider
                    // leaves the earlier ones unwritten too.
                    settings_.ModifyLLMSetting(caller.project, rows, request.choose);
                    for (const auto& [provider, version] : request.versions)
                        if (const auto stored = settings_.GetLLMSetting(caller.project, provider))
                            save.RememberAuthor(VersionOf(SettingOf(*stored)));
                    // Callers that sent versions need the new ones for their next save; others get
                    // a plain success.
                    return request.versions.empty() ? Ok() : settings(caller);
                });

    // Refuses a stored key as its provider does. Pages ask after they have saved it.
    routes.Post("/rag/check_key", Right::Write, [this](const Caller& caller, const KeyCheckRequest& request) {
        const auto key =
            credentials_.Need<ai::LLMApiKey>(caller.project, "llm-apikey", request.credId, "the check of a key");
        try {
            ai::CheckKey(completions_, caller.project, key.product, key.apiKey);
        } catch (const ai::ModelError& error) {
            // Other model errors fall through to Ok, so success means that the key wasn't refused,
            // not that it was proved to work.
            if (error.Why().code == "model_key")
                base::ThrowInvalid(error.what(), base::OnPages("credentials.key_refused").With("cause", error.what()));
        }
        return Ok();
    });

    // It calls an address that the request names, which readers of a project can't make the server do.
    routes.Post("/rag/model_list", Right::Write, [this](const Caller& caller, const ModelListRequest& request) {
        json::Value list;
        // Whatever isn't one of these two names is treated as a local server. If that server
        // fails, the list stays null and the answer is still a success, with the cause in the log
        // alone.
        if (request.llm != "kimi" && request.llm != "openrouter") {
            try {
                list = json::ToValue(lists_.ListLocalModels(request.serverUrl));
            } catch (const base::Error& error) {
                base::log::Warning("the models of Ollama can't be listed: {}", error.what());
            }
            return Ok(json::Object{{"list", std::move(list)}});
        }
        return WithErrorMessage([&] {
            const std::string key =
                credentials_.Need<ai::LLMApiKey>(caller.project, "llm-apikey", request.credId, "model list").apiKey;
            std::vector<std::string> ids;
            // Kimi's list is already one of ids, while OpenRouter's models have to be reduced to
            // theirs.
            if (request.llm == "kimi") ids = lists_.ListKimiModels(key);
            else
                for (const ai::OpenRouterModel& model : lists_.GetOpenRouterModels(key)) ids.push_back(model.id);
            return Ok(json::Object{{"list", json::ToValue(ids)}});
        });
    });
}

}  // namespace api
