/*
 * Builds the HTTP requests for Feishu's API and reads its answers. Calls that need an access token
 * go through `tokens_.Use`, which gets a function that fetches a token and one that makes the call
 * with it; the second may run again with a new token. Messages go out through Send, and a file is
 * first uploaded, which yields the key that the message then carries. Fetching the token and
 * finding the event server use the app's id and secret directly, so they need no token.
 */
#include "chat/feishu/feishu_apps.h"

#include <fmt/format.h>

#include <algorithm>

#include "base/crypto/crypto.h"
#include "base/text/values.h"
#include "chat/platforms/feishu.h"

namespace chat {
namespace {

using namespace std::chrono_literals;

// Feishu gives a new token only when the old one has less than half an hour left.
constexpr std::chrono::seconds kTokenReserve = 1200s;

// That is 31,457,280 bytes; a file of just this size still passes.
constexpr std::uintmax_t kMaxFile = 30 << 20;
constexpr std::uintmax_t kMaxPicture = 10 << 20;  // a larger one goes as a file
// The space after each ending, the last one included, lets a search for ".jpg " match whole
// endings only.
constexpr std::string_view kPictures = ".jpg .jpeg .png .bmp .gif ";

// What Feishu wants to know of a file. Its messages must be of the kind that fits.
struct FileKind {
    // In lower case with its dot, as SendFile compares it with a lowered ending. An empty one fits
    // every file.
    std::string_view ending;
    std::string_view type;
    std::string_view message = "file";
};
// The entry with the empty ending must stay, and stay last: SendFile takes the first that fits and
// uses it without checking that there is one.
constexpr FileKind kFileKinds[] = {{".pdf", "pdf"},  {".doc", "doc"},          {".docx", "doc"},
                                   {".xls", "xls"},  {".xlsx", "xls"},         {".ppt", "ppt"},
                                   {".pptx", "ppt"}, {".mp4", "mp4", "media"}, {".opus", "opus", "audio"},
                                   {"", "stream"}};

http::Outgoing JsonRequest(std::string url, const json::Object& body) {
    http::Outgoing request{.method = "POST", .url = std::move(url), .body = json::Text(body)};
    request.headers.Add("Content-Type", "application/json; charset=utf-8");
    return request;
}

// For values that a caller can't do without: a missing one or one of another type throws, while an
// empty string passes.
std::string TextIn(const json::Object& answer, std::string_view key) {
    const json::Value* const value = answer.if_contains(key);
    if (!value || !value->is_string()) base::ThrowInternal(fmt::format("Feishu's answer has no {}", key));
    return std::string(value->get_string());
}
// Unlike TextIn, this takes a missing or non-integer value as 0.
std::chrono::seconds SecondsIn(const json::Object& answer, std::string_view key) {
    const json::Value* const value = answer.if_contains(key);
    return std::chrono::seconds(value && value->is_int64() ? value->get_int64() : 0);
}
// Without data the result is empty, so it is the following TextIn that throws and names the
// missing key.
json::Object DataOf(const json::Object& answer) {
    const json::Value* const data = answer.if_contains("data");
    return data && data->is_object() ? data->get_object() : json::Object();
}

// Feishu shows blank lines as gaps.
std::string WithoutBlankLines(std::string_view text) {
    std::string result;
    // A line break is dropped when the result already ends with one: "a\n\n\nb" becomes "a\nb". A
    // line of spaces stays.
    for (const char c : text)
        if (c != '\n' || !result.ends_with('\n')) result += c;
    return result;
}

}  // namespace

AccessTokens::Token FeishuApps::GetFeishuTenantAccessToken(const App& app, const std::stop_token& stop) try {
    http::Outgoing request = JsonRequest(api_ + "/open-apis/auth/v3/tenant_access_token/internal",
                                         {{"app_id", app.appId}, {"app_secret", app.appSecret}});
    request.stop = stop;
    const json::Object answer = Ask(client_, request, kFeishuVerdict);
    // A token that expires in 7200 seconds is kept for 6000. The reserve must stay below Feishu's
    // half hour, or a renewal would bring the old token again.
    return {TextIn(answer, "tenant_access_token"), SecondsIn(answer, "expire") - kTokenReserve};
} catch (const base::Error& error) {
    base::ThrowInternal(fmt::format("failed to get tenant_access_token: {}", error.what()));
}

json::Object FeishuApps::Call(const App& app, http::Outgoing request, bool is_message) {
    const auto call = [&](const std::string& token) {
        // Set replaces the header, so a second run with a new token doesn't leave the old one
        // beside it.
        request.headers.Set("Authorization", "Bearer " + token);
        return Ask(client_, request, kFeishuVerdict, is_message);
    };
    // A stop of the request also stops the fetching of the token it needs.
    return tokens_.Use(
        app.appId, app.appSecret, [&] { return GetFeishuTenantAccessToken(app, request.stop); }, call);
}

void FeishuApps::Send(const App& app, const std::string& open_id, std::string_view kind, const json::Object& content,
                      const std::stop_token& stop) {
    // By its uuid, a message that Ask sends again arrives once.
    http::Outgoing request = JsonRequest(
        api_ + "/open-apis/im/v1/messages?receive_id_type=open_id",
        {{"receive_id", open_id}, {"msg_type", kind}, {"content", json::Text(content)}, {"uuid", base::UUID()}});
    request.stop = stop;
    try {
        Call(app, std::move(request), true);
    } catch (const Refusal& refusal) {
        // Only refusals are translated here, and the code tells callers whether the refusal is
        // final. Other errors pass through as they are.
        throw base::Error(IsFinal(refusal) ? base::codes::kInvalidParams : base::codes::kInternal,
                          fmt::format("failed to send message: HTTP {}, code {}, msg {}", refusal.Status(),
                                      refusal.PlatformCode(), refusal.Reason()));
    }
}

void FeishuApps::SendMarkdown(const App& app, const std::string& open_id, std::string_view markdown,
                              const std::stop_token& stop) {
    // A post is a list of paragraphs, and each of these a list of tagged parts. Here one Markdown
    // part makes up the whole.
    const json::Array paragraph{json::Object{{"tag", "md"}, {"text", WithoutBlankLines(markdown)}}};
    Send(app, open_id, "post", {{"zh_cn", json::Object{{"title", ""}, {"content", json::Array{paragraph}}}}}, stop);
}

void FeishuApps::Reply(const App& app, const std::string& message_id, std::string_view text) {
    // The uuid is derived from the answered message, so repeated calls share it and Feishu shows
    // one reply. A random one, as in Send, would make each call a new message.
    Call(app, JsonRequest(fmt::format("{}/open-apis/im/v1/messages/{}/reply", api_, http::EncodePercent(message_id)),
                          {{"msg_type", "text"},
                           {"content", json::Text(json::Object{{"text", text}})},
                           {"uuid", base::MD5(message_id)}}));
}

json::Object FeishuApps::Upload(const App& app, const std::string& type, http::Form form) try {
    // The type shapes the path and the key alike: "image" posts to ".../images" and returns
    // {"image_key": ...}, which serves as the message's content unchanged.
    const std::string key = type + "_key";
    http::Outgoing request{.url = fmt::format("{}/open-apis/im/v1/{}s", api_, type), .timeLimit = 10min};
    std::move(form).FillIn(request);
    return {{key, TextIn(DataOf(Call(app, std::move(request))), key)}};
} catch (const base::Error& error) {
    base::ThrowInternal(fmt::format("failed to upload {} to Feishu: {}", type, error.what()));
}

void FeishuApps::SendFile(const App& app, const std::string& open_id, const base::NamedFile& file) {
    const std::uint64_t size = file.content.size;
    // Checked before the content is read, so an oversized file never fills the memory.
    if (size > kMaxFile) base::ThrowInternal(fmt::format("file size exceeds 30MB limit: {} bytes", size));
    const std::string content = file.content.Read();
    const std::string ending = base::Lower(std::filesystem::path(file.name).extension().native());
    http::Form form;
    // Without the first check, a name with no ending would search for " " and pass as a picture. A
    // .png of 12 MB fails the second, finds no kind of its own below and goes as a "stream".
    if (!ending.empty() && size <= kMaxPicture && kPictures.find(ending + " ") != kPictures.npos) {
        form.Add("image_type", "message");
        form.AddFile("image", file.name, content);
        return Send(app, open_id, "image", Upload(app, "image", std::move(form)));
    }
    const FileKind& kind = *std::ranges::find_if(
        kFileKinds, [&](const FileKind& each) { return each.ending.empty() || each.ending == ending; });
    form.Add("file_type", kind.type);
    form.Add("file_name", file.name);
    form.AddFile("file", file.name, content);
    // The message's kind must fit the uploaded type: "clip.mp4" goes as "media", "notes.txt" as
    // "file".
    Send(app, open_id, kind.message, Upload(app, "file", std::move(form)));
}

void FeishuApps::FetchResource(const App& app, const std::string& message_id, const std::string& key,
                               std::string_view kind, const std::function<void(http::Outgoing)>& fetch) {
    const auto call = [&](const std::string& token) {
        // Built anew on each run, because `fetch` takes the request over.
        http::Outgoing request{.url = fmt::format("{}/open-apis/im/v1/messages/{}/resources/{}?type={}", api_,
                                                  http::EncodePercent(message_id), http::EncodePercent(key), kind)};
        request.headers.Add("Authorization", "Bearer " + token);
        fetch(std::move(request));
        return json::Object();
    };
    tokens_.Use(
        app.appId, app.appSecret, [&] { return GetFeishuTenantAccessToken(app, {}); }, call);
}

// A missing URL throws, but a missing ping interval comes back as 0 seconds, which the caller must
// be ready for.
FeishuApps::EventServer FeishuApps::FindEventServer(const App& app, std::stop_token stop) {
    http::Outgoing request =
        JsonRequest(api_ + "/callback/ws/endpoint", {{"AppID", app.appId}, {"AppSecret", app.appSecret}});
    request.stop = std::move(stop);
    const json::Object data = DataOf(Ask(client_, request, kFeishuVerdict));
    const json::Value* const settings = data.if_contains("ClientConfig");
    return {TextIn(data, "URL"),
            settings && settings->is_object() ? SecondsIn(settings->get_object(), "PingInterval") : 0s};
}

}  // namespace chat
