/*
 * Calls Telegram's Bot API with JSON, uploads files to it as forms, and finds the files that
 * people have sent. Both ways end in `Ask` with `kVerdict`, so a failure that Telegram explains
 * arrives as a Refusal. Two of these are answered with a second attempt: a text whose markup can't
 * be parsed goes out without markup, and a picture of unfit dimensions goes out as a document.
 * `FindFile` only prepares a download, which its caller carries out.
 */
#include "chat/platforms/telegram.h"

#include <fmt/format.h>

#include <algorithm>

#include "base/crypto/crypto.h"
#include "base/text/values.h"
#include "chat/platforms/post.h"
#include "chat/platforms/telegram_markdown.h"
#include "http/client/form.h"

namespace chat {
namespace {

using namespace std::chrono_literals;

constexpr Verdict kVerdict{.code = "error_code", .reason = "description", .pause = "/parameters/retry_after"};
// 5,242,880 bytes. A larger picture goes out as a document.
constexpr std::uintmax_t kMaxPhoto = 5 << 20;

// Each ending in `endings` is followed by a space, the last one too, so that ".mp " isn't found
// within ".mp4 ".
struct Kind {
    std::string_view method;
    std::string_view endings;
};
constexpr Kind kKinds[] = {{"sendVideo", ".mp4 .mov .avi .mkv "},
                           {"sendPhoto", ".jpg .jpeg .png .bmp "},
                           {"sendAnimation", ".gif "},
                           {"sendAudio", ".mp3 .wav .ogg "}};

// "A.JPG" becomes ".jpg " and gives "sendPhoto", or "sendDocument" above `kMaxPhoto`. A name
// without an ending leaves just the space, which every list contains; hence the test for more than
// one character.
std::string_view MethodFor(const std::filesystem::path& file, std::uintmax_t size) {
    const std::string ending = base::Lower(file.extension().native()) + " ";
    const auto* const kind = std::ranges::find_if(
        kKinds, [&](const Kind& each) { return ending.size() > 1 && each.endings.find(ending) != ending.npos; });
    const bool is_large_photo = kind != std::end(kKinds) && kind->method == "sendPhoto" && size > kMaxPhoto;
    return kind == std::end(kKinds) || is_large_photo ? "sendDocument" : kind->method;
}

// Takes the answer by value to move the result out of it. An answer without "result" gives null.
json::Value ResultOf(json::Object answer) {
    json::Value* const result = answer.if_contains("result");
    return result ? std::move(*result) : json::Value();
}

}  // namespace

std::string TelegramToken::BotId() const { return base::MD5(accessToken); }

// One pass over the bytes, so the "&" of an entity just written isn't escaped again. Bytes of
// longer UTF-8 characters never equal one of the three marks.
std::string EscapeHtml(std::string_view text) {
    std::string escaped;
    for (const char c : text) {
        if (c == '<') escaped += "&lt;";
        else if (c == '>') escaped += "&gt;";
        else if (c == '&') escaped += "&amp;";
        else escaped += c;
    }
    return escaped;
}

json::Value Telegram::Call(const std::string& bot_token, std::string_view method, const json::Object& parameters,
                           std::stop_token stop, std::chrono::seconds timeout) {
    http::Outgoing request{.method = "POST",
                           .url = fmt::format("{}/bot{}/{}", api_, base::Trim(bot_token), method),
                           .body = json::Text(parameters),
                           .timeLimit = timeout,
                           .stop = std::move(stop)};
    request.headers.Add("Content-Type", "application/json");
    // For these methods a lost answer may mean that people have the message already, so `Ask` must
    // know about it. Others, such as "getFile", show nobody anything.
    const bool is_message = method.starts_with("send") || method == "forwardMessage";
    return ResultOf(Ask(client_, request, kVerdict, is_message));
}

json::Value Telegram::CallWithMarkup(const std::string& bot_token, std::string_view method, json::Object parameters,
                                     std::stop_token stop, std::string_view plain) {
    try {
        return Call(bot_token, method, parameters, stop);
    } catch (const Refusal& refusal) {
        // Any other refusal goes on to the caller. `parameters` and `stop` were only lent or
        // copied to the first call, so they are still whole for the second, whose failure isn't
        // caught.
        if (std::string_view(refusal.what()).find("can't parse entities") == std::string_view::npos) throw;
        parameters.erase("parse_mode");
        if (!plain.empty()) parameters["text"] = plain;
        return Call(bot_token, method, parameters, stop);
    }
}

bool Telegram::Fits(std::string_view text, std::ptrdiff_t max) {
    // In UTF-8, bytes from 0x80 to 0xBF continue a character, and those from 0xF0 begin one of
    // four bytes. "aé" and a smiley have three beginnings, one of them large, and count as 4. The
    // bytes are compared as unsigned, because a plain char may be negative.
    const auto begins = std::ranges::count_if(text, [](unsigned char byte) { return byte < 0x80 || byte >= 0xC0; });
    const auto large = std::ranges::count_if(text, [](unsigned char byte) { return byte >= 0xF0; });
    return begins + large <= max;
}

json::Object Telegram::ReplyTo(const std::string& message) {
    if (message.empty()) return {};
    // Parsed, so that "42" goes out as the number 42 and not as a string.
    return {{"reply_to_message_id", json::Parse(message)}, {"allow_sending_without_reply", true}};
}

void Telegram::SendMarkdown(const std::string& bot_token, const std::string& chat_id, const std::string& text,
                            std::stop_token stop, const std::string& reply_to) {
    json::Object body = ReplyTo(reply_to);
    body["chat_id"] = base::Trim(chat_id);
    body["text"] = ToTelegramMarkdown(text);
    body["parse_mode"] = "Markdown";
    CallWithMarkup(bot_token, "sendMessage", std::move(body), std::move(stop));
}

void Telegram::SendAs(std::string_view method, const std::string& bot_token, const std::string& chat_id,
                      const Content& file, const json::Object& more, std::stop_token stop) {
    http::Form form;
    form.Add("chat_id", base::Trim(chat_id));
    // Strings go into the form as they are, since JSON would put quotes around them. Other values,
    // such as true or an object, go as their JSON text.
    for (const auto& [key, value] : more)
        form.Add(key, value.is_string() ? std::string(value.get_string()) : json::Text(value));
    // "sendPhoto" takes the file as "photo".
    form.AddFile(base::Lower(method.substr(std::string_view("send").size())), file.name, file.bytes);
    http::Outgoing request{
        .url = fmt::format("{}/bot{}/{}", api_, base::Trim(bot_token), method), .timeLimit = 10min, .stop = stop};
    std::move(form).FillIn(request);
    try {
        Ask(client_, request, kVerdict, true);
    } catch (const Refusal& refusal) {
        // It takes no picture whose width and height exceed 10,000 together, or that is a narrow strip.
        if (method != "sendPhoto" || refusal.Reason().find("PHOTO_INVALID_DIMENSIONS") == std::string::npos) throw;
        // This happens once at most: the second call's method isn't "sendPhoto", so its refusal is
        // thrown. `more` goes along unchanged.
        SendAs("sendDocument", bot_token, chat_id, file, more, std::move(stop));
    }
}

void Telegram::SendFile(const std::string& bot_token, const std::string& chat_id, const base::NamedFile& file,
                        const json::Object& more, std::stop_token stop) {
    const std::uint64_t size = file.content.size;
    // Tested before `Read`, which brings the whole content into memory.
    if (size > kMaxFile)
        base::ThrowInternal(fmt::format("the file has {} bytes, and a bot may send {}", size, kMaxFile));
    SendAs(MethodFor(file.name, size), bot_token, chat_id, {file.name, file.content.Read()}, more, std::move(stop));
}

Telegram::SentFile Telegram::FindFile(const std::string& bot_token, const std::string& file_id, std::stop_token stop) {
    const json::Value file = Call(bot_token, "getFile", {{"file_id", file_id}}, stop);
    const json::Value* path = file.is_object() ? file.get_object().if_contains("file_path") : nullptr;
    if (!path || !path->is_string()) base::ThrowInternal("Telegram doesn't have this file any more");
    const std::string place(path->get_string());
    // The name is what follows the last slash: "documents/file_7.pdf" gives "file_7.pdf". Without
    // a slash, `rfind` gives npos, which plus 1 is 0, and the whole path is the name.
    return {.request = {.url = fmt::format("{}/file/bot{}/{}", api_, base::Trim(bot_token), place),
                        .stop = std::move(stop)},
            .name = place.substr(place.rfind('/') + 1)};
}

}  // namespace chat
