/*
 * Asks a cloud service to start a speech recognition task and returns the service's answer as
 * text. The constructor checks the settings and fetches the key, so a node that is set up wrongly
 * fails before anything is sent. Run makes one call, makes sure that a task came back, and wraps
 * the useful members in a "Response" object.
 */
#include "accounts/accounts.h"
#include "accounts/credentials/credentials.h"
#include "config/settings.h"
#include "http/client/cloud_api.h"
#include "nodes/nodes.h"

namespace nodes {
namespace {

// The stored credential is read into this struct. The description below makes its members known to
// the JSON conversion, and kJsonKeys asks for keys in snake case.
struct ApiKey {
    std::string secretId;
    std::string secretKey;

    static constexpr json::Keys kJsonKeys = json::Keys::Snake;
};
BOOST_DESCRIBE_STRUCT(ApiKey, (), (secretId, secretKey))

// Lets the speech recognition of Tencent Cloud listen to a stream. It sends what it hears to another address.
class CreateAsyncRecognitionTask final : public engine::BaseApp {
public:
    CreateAsyncRecognitionTask(const engine::NodeSetup& setup, http::Client& client, accounts::Credentials& credentials,
                               const config::CmdFlag& settings)
        : BaseApp(setup), client_(client), settings_(settings) {
        // The count must be exactly four, so one setting too many is refused just like a missing
        // one.
        if (Settings().Count() != 4)
            base::ThrowInvalid("invalid parameters, credential/engine_type/url/callback_url is required",
                               base::Because("incomplete"));
        // The credential is looked up within the run's own project, by the number in "cred".
        key_ = credentials.Need<ApiKey>(Execution().Record().project, "tencent-cloud-api-key",
                                        Settings().Integer("cred"), App().name);
        // The first blank address is the one that the reason points to, although the words name
        // both.
        for (const char* address : {"url", "callback_url"})
            if (Settings().Trimmed(address).empty())
                Refuse("Url/CallbackUrl is required", base::Because("empty").At(address));
    }

    engine::Outcome Run() override {
        const http::CloudApi api(client_, {.name = "asr", .version = "2019-06-14", .url = settings_.asrApiUrl},
                                 {.id = key_.secretId, .secret = key_.secretKey});
        json::Object answer;
        try {
            // The call gets up to 60 seconds and ends early when the run is stopped.
            answer = api.Send("CreateAsyncRecognitionTask",
                              {{"EngineType", Settings().Text("engine_type")},
                               {"Url", Settings().Trimmed("url")},
                               {"CallbackUrl", Settings().Trimmed("callback_url")}},
                              std::chrono::seconds(60), StopToken());
        } catch (const base::Error& error) {
            // An error that has no reason of its own gets "other", with its words quoted.
            return Fail(error.what(), base::ReasonOf(error, base::Because("other").Quoting(error.what())));
        }
        // Checked step by step, because get_object may only be called on an object. The value of
        // "TaskId" isn't looked at.
        const json::Value* const task = answer.if_contains("Data");
        if (!task || !task->is_object() || !task->get_object().contains("TaskId"))
            return Fail("the speech recognition has answered without a task");
        json::Object response;
        // Other members of the answer are dropped, and a missing "RequestId" is simply left out.
        for (const char* member : {"Data", "RequestId"})
            if (const json::Value* value = answer.if_contains(member)) response[member] = *value;
        // The result is a string that holds JSON, not an object:
        // {"Response":{"Data":{"TaskId":7}}} comes out as one text.
        return Done(json::Value(json::Text(json::Object{{"Response", std::move(response)}})));
    }

private:
    http::Client& client_;
    const config::CmdFlag& settings_;
    ApiKey key_;
};

}  // namespace

void AddCreateRecognitionTask(engine::Factory& factory, const Services& services) {
    factory.Add<CreateAsyncRecognitionTask>("ars-create-async-recognition-task", services.client,
                                            services.accounts.credentials, services.settings);
}

}  // namespace nodes
