/*
 * Asks three services for their models over HTTP and turns the JSON answers into ids or small
 * records. Each public method settles the address, lets Get() fetch it, and picks one array out of
 * the object that comes back. Get() alone judges an answer, so the others deal with a usable
 * object or an exception.
 */
#include "ai/models/model_lists.h"

#include <fmt/format.h>

#include "base/reason.h"
#include "base/text/values.h"
#include "config/settings.h"
#include "http/client/client.h"

namespace ai {
namespace {

struct KimiModel {
    std::string id;
    json::Array permission;
};
BOOST_DESCRIBE_STRUCT(KimiModel, (), (id, permission))

struct LocalModel {
    std::string model;
};
BOOST_DESCRIBE_STRUCT(LocalModel, (), (model))

template <class T>
std::vector<T> ListOf(const json::Object& answer, std::string_view key) {
    // A good answer without the key counts as an empty list, not as an error.
    const json::Value* const list = answer.if_contains(key);
    return list ? json::To<std::vector<T>>(*list) : std::vector<T>();
}

// The provider's own words, where it has some.
std::string ErrorIn(const json::Value& answer) {
    // {"error": {"message": "bad key"}} and {"error": "bad key"} both give "bad key". An error
    // object without a text in "message" comes back whole, and "" means that no error was found.
    const json::Value* const error = answer.is_object() ? answer.get_object().if_contains("error") : nullptr;
    if (!error) return {};
    const json::Value* const message = error->is_object() ? error->get_object().if_contains("message") : error;
    return message && message->is_string() ? std::string(message->get_string()) : json::Text(*error);
}

}  // namespace

std::vector<std::string> ModelLists::ListKimiModels(const std::string& api_key) {
    std::vector<std::string> ids;
    // Models with an empty permission array are left out.
    for (const KimiModel& model : ListOf<KimiModel>(Get(flag_.modelApiUrls.at("kimi") + "/models", api_key), "data"))
        if (!model.permission.empty()) ids.push_back(model.id);
    return ids;
}

std::vector<OpenRouterModel> ModelLists::GetOpenRouterModels(const std::string& api_key) {
    return ListOf<OpenRouterModel>(Get(flag_.modelApiUrls.at("openrouter") + "/models", api_key), "data");
}

std::vector<std::string> ModelLists::ListLocalModels(std::string server_url) {
    // The slashes at the end go because the path added below begins with one.
    if (server_url.empty()) server_url = flag_.modelApiUrls.at("ollama");
    while (server_url.ends_with('/')) server_url.pop_back();
    std::vector<std::string> names;
    // This one makes embeddings and can't chat.
    for (const LocalModel& model : ListOf<LocalModel>(Get(server_url + "/api/tags", {}), "models"))
        if (model.model != "nomic-embed-text:latest") names.push_back(model.model);
    return names;
}

json::Object ModelLists::Get(const std::string& url, const std::string& api_key) {
    http::Outgoing request{.url = url, .timeLimit = std::chrono::seconds(10), .redirects = 0};
    if (!api_key.empty()) request.headers.Add("Authorization", fmt::format("Bearer {}", base::Trim(api_key)));
    const http::Response response = client_.Send(request);
    // Stays null when the body is no JSON, and then the status message below is thrown.
    json::Value answer;
    try {
        answer = json::Parse(response.body);
    } catch (const base::Error&) {
    }
    // Looked for before the status, since an error may also come with status 200.
    std::string error = ErrorIn(answer);
    if (error.empty() && response.status == 200 && answer.is_object()) return std::move(answer.get_object());
    if (error.empty())
        error = fmt::format("no list of models at {}: status {}", http::WithoutSecrets(url), response.status);
    if (response.status == 401) base::ThrowInternal(error, base::Because("model_key").At("cred"));
    base::ThrowInternal(error);
}

}  // namespace ai
