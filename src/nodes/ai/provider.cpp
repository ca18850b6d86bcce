#include "accounts/accounts.h"
#include "accounts/credentials/credentials.h"
#include "ai/models/llm_settings.h"
#include "nodes/ai/model_app.h"
#include "nodes/nodes.h"

namespace nodes {
namespace {

// The parameters of the credentials.
struct ServerUrl {
    std::string serverUrl;

    static constexpr json::Keys kJsonKeys = json::Keys::Snake;
};
BOOST_DESCRIBE_STRUCT(ServerUrl, (), (serverUrl))
struct ApiKey {
    std::string apiKey;

    static constexpr json::Keys kJsonKeys = json::Keys::Snake;
};
BOOST_DESCRIBE_STRUCT(ApiKey, (), (apiKey))

// Asks a model of one provider, which remembers nothing. The kind of the node is the provider's key.
template <class Credential>
class Provider final : public ModelApp {
public:
    Provider(const engine::NodeSetup& setup, accounts::Accounts& accounts, ai::Bundle& ai) : ModelApp(setup, ai) {
        request_ = {.project = Execution().Record().project,
                    .provider = App().template_,
                    .model = Settings().Trimmed("model"),
                    .messages = {{"system", Settings().Text("system_message")}, {"user", Settings().Trimmed("input")}},
                    .temperature = Settings().Number("temperature"),
                    .stop = StopToken()};
        if (request_.messages.back().content.empty()) Refuse("input is required", base::Because("empty").At("input"));
        const std::int64_t id = Settings().Integer("cred");
        if constexpr (std::is_same_v<Credential, ServerUrl>) {
            if (request_.model.empty()) Refuse("model is required", base::Because("empty").At("model"));
            request_.serverUrl =
                accounts.credentials.Need<Credential>(request_.project, "ollama-server", id, App().name).serverUrl;
        } else {
            const std::string kind = App().template_ + "-apikey";
            // A project with a key for this provider's models in general needs no second one.
            if (id <= 0 && !accounts.credentials.GetCreditByIdOrDefaultCred(request_.project, kind, id))
                request_.apiKey = ai.llmSettings.GetLLMCredential(request_.project, request_.provider).apiKey;
            else request_.apiKey = accounts.credentials.Need<Credential>(request_.project, kind, id, App().name).apiKey;
        }
    }

    engine::Outcome Run() override { return Ask(request_); }

private:
    ai::Request request_;
};

}  // namespace

void AddProvider(engine::Factory& factory, const Services& services) {
    factory.Add<Provider<ApiKey>>("kimi", services.accounts, services.ai);
    factory.Add<Provider<ServerUrl>>("ollama", services.accounts, services.ai);
    factory.Add<Provider<ApiKey>>("openai", services.accounts, services.ai);
    factory.Add<Provider<ApiKey>>("qwen", services.accounts, services.ai);
}

}  // namespace nodes
