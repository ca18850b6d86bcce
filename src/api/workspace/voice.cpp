/*
 * Registers the routes that read and save the voice settings and the switch for keyboard RPA, and
 * one that merely confirms. Each handler first refuses on the hosted service, before it reads or
 * changes anything. The voice settings leave through one lambda that masks the secret key, and the
 * save gets the same lambda as its view of the current state.
 */
#include "api/workspace/voice.h"

#include "accounts/projects/configs.h"
#include "api/frame/routes.h"
#include "base/text/values.h"
#include "config/settings.h"
#include "workspace/voice/voice_assistant.h"

namespace api {

namespace {

// Serves both as the request of the save and as the base of the answer. The lambda that reads the
// settings fills it by position, so a change in the order of members must be made there too.
struct VoiceSettings {
    bool enabled = false;
    std::string apiKey;
    std::string secretId;
    std::string secretKey;
};
BOOST_DESCRIBE_STRUCT(VoiceSettings, (), (enabled, apiKey, secretId, secretKey))

struct VoiceAnswer : VoiceSettings {
    json::Value envRequirements;  // which tools for sound the server has: it needs none
    bool envResult = false;
};
BOOST_DESCRIBE_STRUCT(VoiceAnswer, (VoiceSettings), (envRequirements, envResult))

struct Switch {
    bool enabled = false;
};
BOOST_DESCRIBE_STRUCT(Switch, (), (enabled))

struct Id {
    std::int64_t id = 0;
};
BOOST_DESCRIBE_STRUCT(Id, (), (id))

}  // namespace

void VoiceApi::Register(Routes& routes) {
    // The handlers below outlive this call, so they capture this lambda and the next by copy. A
    // capture by reference would dangle once Register returns.
    const auto refuse_on_hosted_service = [this] {
        if (settings_.isCloudQuenriftHost) throw base::Error(base::codes::kPermissionDenied);
    };

    // The settings in the form that may leave the server, with secretKey masked. Reading and
    // saving share it, so that both speak of the same form.
    const auto shown = [this] {
        const workspace::VoiceAssistantConfig config = assistant_.GetVoiceAssistantConfig();
        return VoiceSettings{config.enabled, config.apiKey, config.secretId, base::MaskApiKey(config.secretKey)};
    };

    routes.Post("/user/get_va_config", [=](const Caller&) {
        refuse_on_hosted_service();
        const VoiceSettings settings = shown();
        // The second argument is the masked form without the env fields, just what the save gets
        // from the shared lambda. Both routes must keep to one form, or their versions could
        // differ although nothing has changed.
        return Ok(WithVersion(VoiceAnswer{settings}, settings));
    });

    routes.Post("/user/set_va_config", Right::Administrator,
                [=, this](const Caller& caller, const VoiceSettings& request, const VersionedSave& save) {
                    refuse_on_hosted_service();
                    // The current settings are passed as a function, so they can be read at the
                    // time of the save, and the write as a callback, which leaves it to Replace
                    // whether it runs. The callback captures by reference and mustn't be kept
                    // beyond this call.
                    return Ok(save.Replace("voice", request, shown, [&] {
                        assistant_.AddOrUpdateVoiceAssistantConfig({.user = caller.user,
                                                                    .apiKey = request.apiKey,
                                                                    .secretId = request.secretId,
                                                                    .secretKey = request.secretKey,
                                                                    .enabled = request.enabled});
                    }));
                });

    routes.Post("/user/get_keyboard_rpa_config", [=, this](const Caller&) {
        refuse_on_hosted_service();
        return Ok(Switch{configs_.GetKeyboardRPAConfig()});
    });

    routes.Post("/user/set_keyboard_rpa_config", Right::Administrator, [=, this](const Caller&, const Switch& request) {
        refuse_on_hosted_service();
        configs_.AddOrUpdateKeyboardRPAConfig(request.enabled);
        return Ok();
    });

    // Older programs call it before they press keys, and expect no words.
    routes.Post("/user/enable_keyboard_rpa", Right::Administrator, [=](const Caller&, const Id&) {
        // The refusal is all that can happen here: the id in the request isn't used, and no
        // setting changes.
        refuse_on_hosted_service();
        return Empty();
    });
}

}  // namespace api
