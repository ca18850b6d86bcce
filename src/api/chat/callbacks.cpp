/*
 * Receives the calls of WeCom and WeChat official accounts and answers them in the plain form that
 * the platforms expect. A GET proves that the address is ours by returning the echo, and a POST
 * delivers messages or events. For WeCom, the path selects the bots of an account, and their
 * credentials are tried in turn until one opens the call. Its events only name a customer service
 * account to fetch messages for. Where storage is unavailable, the answer is a 503, so that the
 * platform delivers again.
 */
#include "api/chat/callbacks.h"

#include <algorithm>
#include <optional>

#include "api/frame/routes.h"
#include "base/log/log.h"
#include "chat/bots/bots.h"
#include "chat/official_accounts/official_accounts.h"
#include "chat/platforms/callback_cipher.h"
#include "chat/platforms/flat_xml.h"
#include "chat/wecom_kefu/kefu_messages.h"
#include "chat/wecom_kefu/wecom_kefu.h"

namespace api {
namespace {

// Goes through SendRaw because the body must reach the platform exactly as given, without the JSON
// envelope that Ok would add.
void SendText(const Reply& reply, std::string text, const char* type = "text/plain; charset=utf-8") {
    http::Response response;
    response.headers.Add("Content-Type", type);
    response.body = std::move(text);
    reply.SendRaw(std::move(response));
}

// The platform calls again after such an answer.
void SendUnavailable(const Reply& reply) { reply.SendRaw({.status = 503, .headers = {}, .body = {}}); }

std::string Parameter(const http::Request& request, std::string_view name) {
    return std::string(request.query.Get(name));
}

// The name varies with the kind of call: "signature" for the plain address check of an official
// account, "msg_signature" where the signature covers encrypted content.
chat::CallbackSignature SignatureOf(const http::Request& request, std::string_view name) {
    return {Parameter(request, name), Parameter(request, "timestamp"), Parameter(request, "nonce")};
}

// What follows "/callback/" in the path.
std::string AccountOf(const http::Request& request) {
    // The path must contain "/callback/", which holds for the routes registered below. The path
    // "/weixin_work/callback/corp/7" gives "corp/7", so for WeCom the result holds both the
    // company and the agent.
    constexpr std::string_view kRoute = "/callback/";
    return request.path.substr(request.path.find(kRoute) + kRoute.size());
}

// Some servers in between escape the echo twice, or let its "+" become a blank.
std::string EchoOf(const http::Request& request) {
    const std::string_view sent = request.query.Get("echostr");
    // Decoding comes first, then the blanks: "ab%2Bc" and "ab c" both end as "ab+c". The echo is
    // Base64, which has no blanks of its own, so the replacement cannot damage a correct one. Text
    // that cannot be decoded becomes empty.
    std::string echo = http::DecodePercent(sent).value_or("");
    std::ranges::replace(echo, ' ', '+');
    return echo;
}

// What `read` makes of the call with the credential of the one project that it is for, and that credential. Several
// projects may have entered the same app, one of them with a wrong token.
template <class Read>
std::optional<std::pair<const chat::Bot*, std::string>> OpenWith(const std::vector<chat::Bot>& bots, const Read& read) {
    // The try block is inside the loop, so a credential that fails is logged and the next one gets
    // its turn. With two bots of which the first has a wrong token, the second one's result is
    // returned. Errors other than CryptError end the loop and reach the caller. The returned
    // pointer points into `bots`, which must stay alive as long as it is used.
    for (const chat::Bot& bot : bots) try {
            const auto app = bot.As<chat::WeiXinWork>();
            return std::pair(&bot, read(chat::WXBizMsgCrypt(app.token, app.encodingAesKey, app.corpId)));
        } catch (const chat::CryptError& error) {
            base::log::Error("corpId:{}, credential:{}, err:{} {}", bot.As<chat::WeiXinWork>().corpId, bot.credentialId,
                             error.ErrCode(), error.what());
        }
    return std::nullopt;
}

}  // namespace

void ChatCallbackApi::Register(Routes& routes) {
    // The platforms have no login here, so the routes are public and ignore sessions. What shows
    // where a call comes from is its signature, which the handlers have checked with the account's
    // credentials.
    const RouteOptions options{Right::Public, {.session = SessionUse::Ignore}};
    routes.Get("/weixin_work/callback/:corpId/:agentID", options,
               [this](const http::Request& request, const Reply& reply) { CheckWecomAddress(request, reply); });
    routes.Post("/weixin_work/callback/:corpId/:agentID", options,
                [this](const http::Request& request, const Reply& reply) { ReceiveWecomEvent(request, reply); });

    routes.Get("/wx_official_account/callback/:appId", options,
               [this](const http::Request& request, const Reply& reply) {
                   const bool is_genuine =
                       services_.officialAccounts.CheckSignature(AccountOf(request), SignatureOf(request, "signature"));
                   // The echo goes back only for a matching signature; otherwise the body is
                   // empty, and the platform does not accept the address.
                   SendText(reply, is_genuine ? Parameter(request, "echostr") : "");
               });
    routes.Post(
        "/wx_official_account/callback/:appId", options, [this](const http::Request& request, const Reply& reply) {
            // Holds the reply by value, so it does not depend on this handler's arguments.
            // Encrypted and passive replies are XML and start with "<"; other bodies go out as
            // plain text.
            const auto answer = [reply](const std::string& body) {
                SendText(reply, body,
                         body.starts_with('<') ? "application/xml; charset=utf-8" : "text/plain; charset=utf-8");
            };
            try {
                services_.officialAccounts.Receive(AccountOf(request), SignatureOf(request, "msg_signature"),
                                                   Parameter(request, "encrypt_type") == "aes", request.body,
                                                   {answer, [reply] { return reply.HasLeft(); }});
            } catch (const storage::Unavailable&) {
                SendUnavailable(reply);
            }
        });
}

// The account is looked up as "/" plus the rest of the path, such as "/corp/7". No bot for it
// gives "not exist", and bots whose credentials all fail to verify the call give "fail".
void ChatCallbackApi::CheckWecomAddress(const http::Request& request, const Reply& reply) {
    const std::vector<chat::Bot> bots = services_.bots.OfAccount(services_.wecom, "/" + AccountOf(request));
    if (bots.empty()) return SendText(reply, "not exist");
    const auto opened = OpenWith(bots, [&](const chat::WXBizMsgCrypt& cipher) {
        return cipher.VerifyUrl(SignatureOf(request, "msg_signature"), EchoOf(request));
    });
    SendText(reply, opened ? opened->second : "fail");
}

// The try block spans the whole function, so a base::Error from the bot lookup or the message sync
// also ends in a 503 and a new delivery.
void ChatCallbackApi::ReceiveWecomEvent(const http::Request& request, const Reply& reply) try {
    const std::vector<chat::Bot> bots = services_.bots.OfAccount(services_.wecom, "/" + AccountOf(request));
    if (bots.empty()) return SendText(reply, "not exist");
    const auto opened = OpenWith(bots, [&](const chat::WXBizMsgCrypt& cipher) {
        return cipher.Decrypt(SignatureOf(request, "msg_signature"), request.body);
    });
    if (!opened) return SendText(reply, "fail");
    chat::XmlFields event;
    // Caught here rather than by the outer handler: content that is not readable XML would be no
    // better the next time, so it gets "fail" instead of a 503.
    try {
        event = chat::ReadXml(opened->second);
    } catch (const base::Error& error) {
        base::log::Error("Callback=>Unmarshal {}", error.what());
        return SendText(reply, "fail");
    }
    base::log::Info("WeCom tells of {} {} for {}", event["MsgType"], event["Event"], event["OpenKfId"]);
    // Messages are fetched with the credential that opened the call, not just the first bot of the
    // account. Events without an OpenKfId are only acknowledged.
    if (const std::string& account = event["OpenKfId"]; !account.empty())
        services_.customers.SyncWeiXinWorkMsg(*opened->first, account, event["Token"]);
    // Sent after the sync call has returned, because once the event is acknowledged a failure
    // could no longer ask the platform to call again.
    reply.Send(Ok());
} catch (const base::Error& error) {
    base::log::Error("WeCom must call again: {} {}", error.what(), error.Cause());
    SendUnavailable(reply);
}

}  // namespace api
