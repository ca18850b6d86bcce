/*
 * Calls the web API of WeCom or of WeChat's official accounts, with access tokens that `tokens_`
 * hands to a callback. Posts and uploads run through `Send`, which puts the token into the
 * address; downloads do this themselves, because their answer is a file and not JSON. A refusal
 * for an old token leaves the callback as an exception. `Send` returns other refusals as plain
 * answers if they have a body, so whoever calls it must look at "errcode", as the upload does by
 * `Require`.
 */
#include "chat/platforms/weixin_api.h"

#include <fmt/format.h>

#include <algorithm>

#include "base/json/json_structure.h"
#include "chat/platforms/wecom.h"
#include "http/client/client.h"
#include "http/client/form.h"

namespace chat {
namespace {

using namespace std::chrono_literals;

// The access token is wrong, or not valid any more.
constexpr std::string_view kOldToken[] = {"40001", "40014", "42001"};
// Taken off a token's lifetime, so that it is given up well before the platform ends it.
constexpr std::chrono::seconds kTokenMargin = 30min;
constexpr std::size_t kMaxMedia = 20 << 20;

std::string TextIn(const json::Object& answer, std::string_view key) {
    const json::Value* const value = answer.if_contains(key);
    return value && value->is_string() ? std::string(value->get_string()) : "";
}
// A member that is missing or no integer counts as 0, which `Require` takes for success: answers
// without "errcode" pass.
std::int64_t NumberIn(const json::Object& answer, std::string_view key) {
    const json::Value* const value = answer.if_contains(key);
    return value && value->is_int64() ? value->get_int64() : 0;
}

void CheckSize(std::uint64_t size) {
    if (size > kMaxMedia)
        base::ThrowInternal(fmt::format("the file has {} bytes, and WeChat takes {}", size, kMaxMedia));
}

// A download says the file's name in one of two headers.
std::string NameIn(const http::Headers& headers) {
    if (const std::string_view name = headers.Get("filename"); !name.empty()) return std::string(name);
    constexpr std::string_view kName = "filename=";
    std::string_view name = headers.Get("Content-Disposition");
    const auto at = name.find(kName);
    if (at == name.npos) return {};
    name = name.substr(at + kName.size());
    // In quotes, the name may hold a semicolon: "a;b.jpg" stays whole. Without a closing quote,
    // the length is huge and `substr` stops at the end of the header.
    if (name.starts_with('"')) return std::string(name.substr(1, name.find('"', 1) - 1));
    return std::string(name.substr(0, name.find(';')));
}

}  // namespace

// Throws with status 200, since the refusal is told by the code in the body. A good answer is
// handed through.
json::Object WeixinApi::Require(json::Object answer) {
    const std::int64_t code = NumberIn(answer, "errcode");
    if (code != 0) throw WecomRefusal(code, TextIn(answer, "errmsg"));
    return answer;
}

std::string WeixinApi::AddressOf(std::string_view path, const std::string& token) const {
    // A path with a query of its own, such as "/cgi-bin/media/upload?type=image", gets
    // "&access_token=", any other "?access_token=".
    return fmt::format("{}{}{}access_token={}", address_, path, path.find('?') == path.npos ? '?' : '&',
                       http::EncodePercent(token));
}

AccessTokens::Token WeixinApi::GetAccessToken(const WeixinApp& app, const std::stop_token& stop) {
    const std::string id = http::EncodePercent(app.id);
    const std::string secret = http::EncodePercent(app.secret);
    const std::string path =
        service_ == Service::WeCom
            ? fmt::format("/cgi-bin/gettoken?corpid={}&corpsecret={}", id, secret)
            : fmt::format("/cgi-bin/token?grant_type=client_credential&appid={}&secret={}", id, secret);
    const json::Object answer = Ask(client_, {.url = address_ + path, .timeLimit = 5s, .stop = stop}, kWecomVerdict);
    const std::string token = TextIn(answer, "access_token");
    if (token.empty()) base::ThrowInternal("the platform gives no access token");
    // 7,200 s become 5,400 s. A lifetime shorter than the margin, or none given, becomes 0 and not
    // a negative time.
    return {token, std::max(0s, std::chrono::seconds(NumberIn(answer, "expires_in")) - kTokenMargin)};
}

json::Object WeixinApi::Send(const WeixinApp& app, std::string_view path, http::Outgoing request, bool is_message) {
    return tokens_.Use(
        app.id, app.secret, [&] { return GetAccessToken(app, request.stop); },
        [&](const std::string& token) {
            // Set within the callback, because the address depends on the token it is given. The
            // rest of the request stays as it is, since `Ask` only reads it.
            request.url = AddressOf(path, token);
            try {
                return Ask(client_, request, kWecomVerdict, is_message);
            } catch (const Refusal& refusal) {
                const bool is_old = std::ranges::find(kOldToken, refusal.PlatformCode()) != std::end(kOldToken);
                // Code "42001" must get out to `tokens_`, which couldn't tell an old token from a
                // plain answer. Without an answer there is nothing to return, so that is thrown
                // too.
                if (is_old || refusal.Answer().empty()) throw;
                return refusal.Answer();
            }
        });
}

json::Object WeixinApi::Post(const WeixinApp& app, std::string_view path, const json::Object& body,
                             std::stop_token stop, std::chrono::milliseconds timeout) {
    http::Outgoing request{.method = "POST", .body = json::Text(body), .timeLimit = timeout, .stop = std::move(stop)};
    request.headers.Add("Content-Type", "application/json");
    // Only paths that begin so count as messages to people, for which a lost answer may be
    // Unconfirmed.
    return Send(app, path, std::move(request), path.starts_with("/cgi-bin/kf/send_msg"));
}

std::string WeixinApi::UploadTmpFile(const WeixinApp& app, std::string_view kind, std::string_view name,
                                     std::string_view content, std::stop_token stop,
                                     std::chrono::milliseconds timeout) {
    CheckSize(content.size());
    http::Form form;
    form.AddFile("media", name, content);
    http::Outgoing request{.timeLimit = timeout, .stop = std::move(stop)};
    std::move(form).FillIn(request);
    const json::Object answer =
        Require(Send(app, fmt::format("/cgi-bin/media/upload?type={}", kind), std::move(request)));
    // "" if the platform accepts the file but names no "media_id".
    return TextIn(answer, "media_id");
}

std::string WeixinApi::UploadTmpFile(const WeixinApp& app, std::string_view kind, std::string_view name,
                                     const base::Folder::PlainFile& content, std::stop_token stop,
                                     std::chrono::milliseconds timeout) {
    // The other overload tests the size again, but only after the file has been read; this spares
    // reading one that is too large.
    CheckSize(content.size);
    return UploadTmpFile(app, kind, name, content.Read(), std::move(stop), timeout);
}

WeixinApi::Media WeixinApi::GetTmpFile(const WeixinApp& app, const std::string& media_id, std::stop_token stop) {
    Media media;
    tokens_.Use(
        app.id, app.secret, [&] { return GetAccessToken(app, stop); },
        [&](const std::string& token) {
            const std::string path = "/cgi-bin/media/get?media_id=" + http::EncodePercent(media_id);
            // Sent by the client itself, as `Ask` returns JSON. Statuses and codes are therefore
            // checked here.
            const http::Response response =
                client_.Send({.url = AddressOf(path, token), .timeLimit = 1min, .sizeLimit = kMaxMedia, .stop = stop});
            if (response.status >= 300)
                throw Refusal(response.status, fmt::format("the file can't be fetched (status {})", response.status));
            // A refusal comes in place of the file.
            if (response.body.starts_with('{'))
                if (const auto answer = json::ParseStructure(response.body); answer && answer->is_object())
                    Require(answer->get_object());
            // A file that itself begins with a brace also gets here, if it is no JSON object or
            // has no "errcode" other than 0.
            media = {.name = NameIn(response.headers), .content = response.body};
            // Only fills the callback's return type; the file leaves through `media`.
            return json::Object();
        });
    return media;
}

}  // namespace chat
