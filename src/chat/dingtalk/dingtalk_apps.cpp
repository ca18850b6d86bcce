/*
 * Calls DingTalk's two HTTP APIs and turns their answers into plain strings or exceptions. Opening
 * a stream and answering at a message's own address need no access token; all other calls pass
 * through WithToken, which takes one from `tokens_` for the app's id and secret. Call puts the
 * token in a header for the new API, UploadMedia in the address for the old one. A file is
 * uploaded first, and the media id that comes back is then sent as a message.
 */
#include "chat/dingtalk/dingtalk_apps.h"

#include <fmt/format.h>

#include <algorithm>

#include "base/text/values.h"
#include "chat/platforms/dingtalk.h"
#include "http/client/form.h"

namespace chat {
namespace {

using namespace std::chrono_literals;

// The list of those to whom DingTalk doesn't deliver because they have got too many messages.
constexpr std::string_view kFlooded = "flowControlledStaffIdList";
// Of the new API: too many calls, or too many messages to a person.
constexpr std::string_view kBusy[] = {"Forbidden.AccessDenied.QpsLimitForApi",
                                      "Forbidden.AccessDenied.QpsLimitForAppkeyAndApi", kFlooded};
// For answers of the new API; those of the old one are judged by kOldDingtalkVerdict. kFlooded is
// among the busy codes because Send looks up the name of a list here, as if it were a code.
constexpr Verdict kVerdict{.code = "code", .reason = "message", .busy = kBusy};
// The old API takes no larger file.
constexpr std::uintmax_t kMaxFile = 20 << 20;
// A token that has almost expired may do so under way.
constexpr std::chrono::seconds kTokenMargin = 600s;
// Keeps the lifetime positive when the margin would use it up.
constexpr std::chrono::seconds kMinTokenTime = 10s;

// A missing key, another type and an empty string all throw, so callers get a text that isn't
// empty. It is a copy, as the answer is often a temporary.
std::string TextIn(const json::Object& answer, std::string_view key) {
    const json::Value* const value = answer.if_contains(key);
    if (!value || !value->is_string() || value->get_string().empty())
        base::ThrowInternal(fmt::format("DingTalk's answer has no {}", key));
    return std::string(value->get_string());
}

http::Outgoing Request(const std::string& url, const json::Object& body, const std::stop_token& stop) {
    http::Outgoing request{.method = "POST", .url = url, .body = json::Text(body), .stop = stop};
    request.headers.Add("Content-Type", "application/json");
    // Some functions answer with XML otherwise.
    request.headers.Add("Accept", "application/json");
    return request;
}

bool IsImage(const std::filesystem::path& file) {
    // The blank makes only whole endings match: ".jpg " is in the list, ".jp " isn't. A name
    // without an ending leaves a lone blank, which the list does contain, hence the check of the
    // size.
    const std::string ending = base::Lower(file.extension().native()) + " ";
    return ending.size() > 1 && std::string_view(".jpg .jpeg .png .bmp .gif ").find(ending) != std::string_view::npos;
}

}  // namespace

std::string DingtalkApps::OpenStream(const App& app, const std::stop_token& stop) {
    const auto subscription = [](std::string_view type, std::string_view topic) {
        return json::Object{{"type", type}, {"topic", topic}};
    };
    const http::Outgoing request =
        Request(api_ + "/v1.0/gateway/connections/open",
                {{"clientId", app.clientId},
                 {"clientSecret", app.clientSecret},
                 {"ua", ""},
                 {"subscriptions",
                  json::Array{subscription("EVENT", "*"), subscription("CALLBACK", "/v1.0/im/bot/messages/get")}}},
                stop);
    const json::Object answer = Ask(client_, request, kVerdict);
    // The ticket goes into a query, where characters such as "+" or "&" would change its meaning
    // unless encoded.
    return fmt::format("{}?ticket={}", TextIn(answer, "endpoint"), http::EncodePercent(TextIn(answer, "ticket")));
}

void DingtalkApps::Answer(const std::string& session_webhook, const std::string& title, const std::string& markdown,
                          const std::stop_token& stop) {
    // No token is needed, since the address itself came with the message. It answers in the manner
    // of the old API. The last argument marks the request as a message, as `is_message` does in
    // Call.
    Ask(client_,
        Request(session_webhook,
                {{"msgtype", "markdown"}, {"markdown", json::Object{{"title", title}, {"text", markdown}}}}, stop),
        kOldDingtalkVerdict, true);
}

json::Object DingtalkApps::WithToken(const App& app, const std::function<json::Object(const std::string& token)>& call,
                                     const std::stop_token& stop) {
    // Just handed on: `tokens_` decides when a new token has to be fetched.
    const auto fetch = [&]() -> AccessTokens::Token {
        try {
            const json::Object answer = Ask(client_,
                                            Request(api_ + "/v1.0/oauth2/accessToken",
                                                    {{"appKey", app.clientId}, {"appSecret", app.clientSecret}}, stop),
                                            kVerdict);
            std::int64_t seconds = 0;
            if (const json::Value* const lifetime = answer.if_contains("expireIn")) json::Read(*lifetime, seconds);
            // A lifetime of 7200s is kept as 6600s. When expireIn is missing, 0s less the margin
            // would be -600s, and the minimum of 10s takes its place.
            return {TextIn(answer, "accessToken"),
                    std::max(std::chrono::seconds(seconds) - kTokenMargin, kMinTokenTime)};
        } catch (const base::Error& error) {
            // Thrown as an internal error, so that a refusal of the credentials isn't taken for
            // DingTalk's refusal of the call that needed the token.
            base::ThrowInternal(fmt::format("failed to get DingTalk access token: {}", error.what()));
        }
    };
    return tokens_.Use(app.clientId, app.clientSecret, fetch, call);
}

json::Object DingtalkApps::Call(const App& app, std::string_view path, const json::Object& body, bool is_message,
                                const std::stop_token& stop) {
    // Builds the request anew for each token, so that a further call with another one doesn't
    // carry two token headers.
    const auto call = [&](const std::string& token) {
        http::Outgoing request = Request(fmt::format("{}{}", api_, path), body, stop);
        request.headers.Add("x-acs-dingtalk-access-token", token);
        return Ask(client_, request, kVerdict, is_message);
    };
    return WithToken(app, call, stop);
}

void DingtalkApps::Send(const App& app, const Receiver& to, std::string_view kind, const json::Object& message,
                        const std::stop_token& stop) {
    // `msgParam` is JSON written as a string within the JSON of the body, not a nested object.
    json::Object body{{"robotCode", app.robotCode}, {"msgKey", kind}, {"msgParam", json::Text(message)}};
    // The group wins if both are set.
    if (!to.group.empty()) {
        body["openConversationId"] = to.group;
        Call(app, "/v1.0/robot/groupMessages/send", body, true, stop);
        return;
    }
    body["userIds"] = json::Array{json::Value(to.person)};
    // The status is 200 even when the person gets nothing, so the lists have to be checked here.
    // An entry in the flow control list makes a busy Refusal, which a sender can try again later;
    // an invalid person makes one that isn't busy.
    const json::Object answer = Call(app, "/v1.0/robot/oToMessages/batchSend", body, true, stop);
    // Whom a message doesn't reach is named in an answer that says that all went well.
    for (const std::string_view list : {std::string_view("invalidStaffIdList"), kFlooded})
        if (const json::Value* const missed = answer.if_contains(list);
            missed && missed->is_array() && !missed->get_array().empty())
            throw Refusal(200, "DingTalk doesn't deliver to this person", std::string(list), kVerdict.IsBusy(list));
}

void DingtalkApps::SendMarkdown(const App& app, const Receiver& to, const std::string& title,
                                const std::string& markdown, const std::stop_token& stop) {
    Send(app, to, "sampleMarkdown", {{"title", title}, {"text", markdown}}, stop);
}

void DingtalkApps::SendFile(const App& app, const Receiver& to, const base::NamedFile& file) {
    // The limit is 20 * 1024 * 1024 = 20971520 bytes, and a file of just that size still passes.
    // It is checked before the content is read into memory.
    if (file.content.size > kMaxFile)
        base::ThrowInternal(fmt::format("the file has {} bytes, and DingTalk takes {}", file.content.size, kMaxFile));
    // An address or a media id.
    if (IsImage(file.name)) return Send(app, to, "sampleImageMsg", {{"photoURL", UploadMedia(app, "image", file)}});
    // "report.pdf" gives "pdf". "README" has no ending and "notes." just a dot, so both are sent
    // as "file".
    const std::string ending = std::filesystem::path(file.name).extension();
    Send(app, to, "sampleFile",
         {{"mediaId", UploadMedia(app, "file", file)},
          {"fileName", file.name},
          {"fileType", ending.size() > 1 ? ending.substr(1) : "file"}});
}

std::string DingtalkApps::UploadMedia(const App& app, std::string_view kind, const base::NamedFile& file) {
    // Read outside the lambda, so that another call with a new token needn't read the file again.
    const std::string content = file.content.Read();
    try {
        return TextIn(WithToken(app,
                                [&](const std::string& token) {
                                    // The form is used up by FillIn, so each call makes its own.
                                    http::Form form;
                                    form.AddFile("media", file.name, content);
                                    form.Add("type", kind);
                                    http::Outgoing request{.url = fmt::format("{}/media/upload?access_token={}",
                                                                              old_api_, http::EncodePercent(token)),
                                                           .timeLimit = 10min};
                                    std::move(form).FillIn(request);
                                    return Ask(client_, request, kOldDingtalkVerdict);
                                }),
                      "media_id");
    } catch (const Refusal& refusal) {
        // A refused upload reaches the caller as an internal error and not as a Refusal, which
        // would speak of the message itself. Failures of other types pass unchanged.
        base::ThrowInternal(fmt::format("failed to upload file to DingTalk: {}", refusal.what()));
    }
}

std::string DingtalkApps::FindFile(const App& app, const std::string& download_code) {
    // The code that came with the message is of use only along with the robot code, so callers
    // check first that the app has one.
    return TextIn(Call(app, "/v1.0/robot/messageFiles/download",
                       {{"downloadCode", download_code}, {"robotCode", app.robotCode}}, false),
                  "downloadUrl");
}

}  // namespace chat
