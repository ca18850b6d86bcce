/*
 * Lets a project read, save and test where its alerts go. The handlers start from the stored
 * settings of the caller's project; saving and testing then lay the sent options over that copy.
 * Settings are masked before they are returned. A test answers later, from a worker thread.
 */
#include "api/chat/alerts.h"

#include <boost/url/parse.hpp>

#include "api/frame/masking.h"
#include "api/frame/routes.h"
#include "base/text/values.h"
#include "chat/alerts/alert_senders.h"
#include "chat/alerts/alert_settings.h"

namespace api {

namespace {

// Blank text passes, so a channel may go without a webhook. Anything else must parse as a full URI
// with the https scheme: an http address parses but is refused, and a bare host name with a path
// fails to parse because it has no scheme.
bool ValidateWebhookUrl(std::string_view address) {
    address = base::Trim(address);
    if (address.empty()) return true;
    const auto url = boost::urls::parse_uri(address);
    return url && url->scheme_id() == boost::urls::scheme::https;
}

void RequireHttps(const chat::SentAlertOptions& request) {
    for (const auto& [channel, webhook] : chat::SentAlertOptions::kWebhooks)
        if (!ValidateWebhookUrl(request.*webhook))
            throw base::Error(base::codes::kInvalidParams, "Webhook URL must use https scheme",
                              std::string(NameOf(channel)) + " webhook URL must use https scheme");
}

// With the ends of its secrets.
chat::AlertOptions Shown(chat::AlertOptions options) {
    for (const auto secret : chat::AlertOptions::kSecrets) options.*secret = base::MaskApiKey(options.*secret);
    return options;
}

}  // namespace

void AlertApi::Register(Routes& routes) {
    routes.Post("/user/get_alert_setting", Right::Read, [this](const Caller& caller) {
        chat::AlertOptions options = Shown(settings_.GetAlertSetting(caller.project));
        // A webhook address can itself be enough to post to a channel, so callers who may only
        // read get it masked as well.
        if (!caller.MayWrite())
            for (const auto& [channel, webhook] : chat::AlertOptions::kWebhooks) Mask(options.*webhook);
        return Ok(WithVersion(options, options));
    });

    const RouteOptions change{Right::Write, Body::JsonWithCause};
    routes.Post("/user/set_alert_setting", change,
                [this](const Caller& caller, const chat::SentAlertOptions& request, const VersionedSave& save) {
                    RequireHttps(request);
                    chat::AlertOptions wanted = settings_.GetAlertSetting(caller.project);
                    chat::AlertSettings::Apply(request, wanted);
                    // The wanted and the current settings are both handed over in their masked
                    // form, so they can be compared like for like. The write itself gets the
                    // request as sent, since masked text must not end up in the store.
                    return Ok(save.Replace(
                        "alerts/" + caller.project, Shown(wanted),
                        [&] { return Shown(settings_.GetAlertSetting(caller.project)); },
                        [&] { settings_.SetAlertSetting(caller.project, request); }));
                });

    routes.Post("/user/test_alert", change,
                [this](const Caller& caller, const chat::SentAlertOptions& request, const Reply& reply) {
                    chat::AlertOptions options = settings_.GetAlertSetting(caller.project);
                    chat::AlertSettings::Apply(request, options);
                    // The worker runs after this handler has returned, so it holds its own copies
                    // of the reply and the merged options. The destructor stops end_ before
                    // testers_ is destroyed, which lets a running test notice the shutdown through
                    // its token.
                    testers_.Post([this, reply, options] {
                        reply.Send(Ok(senders_.TestAlertWithParams(
                            "quenRift Alert Test",
                            "This is a test alert message from quenRift workflow system. If you received this message, "
                            "the alert notification channel is working correctly.",
                            options, end_.get_token())));
                    });
                });
}

}  // namespace api
