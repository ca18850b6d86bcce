/*
 * Turns Feishu's events into ChatMessages and sends answers back through FeishuApps. Listen passes
 * each event to Receive, which drops other types, blanks the token, has Read interpret the event,
 * refuses groups and hands the rest to the MessageFlow. Read keeps the whole event as JSON text in
 * the message, and Describe works from such an event again, this time downloading its pictures and
 * files. The helpers at the top are lenient, giving empty values for what is missing or malformed,
 * so Read itself fails only for an event without a sender.
 */
#include "chat/feishu/feishu_bots.h"

#include <fmt/format.h>
#include <fmt/ranges.h>

#include <algorithm>
#include <charconv>
#include <initializer_list>

#include "base/crypto/crypto.h"
#include "base/log/log.h"
#include "base/text/values.h"
#include "chat/bots/answer_queue.h"
#include "chat/bots/chat_files.h"
#include "chat/bots/chat_texts.h"
#include "chat/feishu/feishu_events.h"
#include "chat/messages/message_flow.h"

namespace chat {
namespace {

constexpr std::string_view kMessage = "im.message.receive_v1";
constexpr std::string_view kMenuClick = "application.bot.menu_v6";

// What agents can deal with, and what says nothing.
constexpr std::string_view kKinds[] = {"text", "image", "file", "media", "post", "location"};
// These get no notice either: UnreadOf returns "" for them, and Read marks them as saying nothing.
constexpr std::string_view kSilentKinds[] = {"sticker", "system"};

// Returns the key of the notice for a kind that agents can't read, or "" when no notice is due.
// Audio has a notice of its own; a kind in neither list gets the general one.
std::string_view UnreadOf(std::string_view kind) {
    if (kind == "audio") return "notice_voice_unheard";
    const auto is_among = [&](const auto& kinds) { return std::ranges::find(kinds, kind) != std::end(kinds); };
    return is_among(kKinds) || is_among(kSilentKinds) ? "" : "notice_kind_unread";
}

using Path = std::initializer_list<std::string_view>;

// Follows the keys down through nested objects. Once a key is missing or a value on the way is no
// object, the rest of the path gives null. The result points into `object`, so it is valid only
// while that stays unchanged.
const json::Value* ValueAt(const json::Object& object, Path path) {
    const json::Object* at = &object;
    const json::Value* value = nullptr;
    for (const std::string_view key : path) {
        value = at ? at->if_contains(key) : nullptr;
        at = value ? value->if_object() : nullptr;
    }
    return value;
}
// The text at the end of this path; "" when there is none.
std::string TextAt(const json::Object& object, Path path) {
    // A number or another type counts as no text, and gives "" too.
    const json::Value* const value = ValueAt(object, path);
    return value && value->is_string() ? std::string(value->get_string()) : "";
}

// Feishu's times come as strings. Text without a leading number, or with one too large, leaves the
// 0, which Receive then ignores as no time.
std::int64_t NumberIn(std::string_view text) {
    std::int64_t number = 0;
    std::from_chars(text.data(), text.data() + text.size(), number);
    return number;
}

// The content of a message is JSON within its JSON. Nothing when it isn't, as in samples that people write.
std::optional<std::string> TextOf(const std::string& content) try {
    // JSON without a text gives "", and only content that can't be read as an object gives
    // nothing. Describe relies on this difference.
    return TextAt(json::To<json::Object>(json::Parse(content)), {"text"});
} catch (const base::Error&) {
    return std::nullopt;
}

// A place by its name, else by its coordinates.
std::string PlaceIn(const std::string& content) try {
    const auto place = json::To<json::Object>(json::Parse(content));
    const std::string name = TextAt(place, {"name"});
    return name.empty() ? fmt::format("{}, {}", TextAt(place, {"latitude"}), TextAt(place, {"longitude"})) : name;
} catch (const base::Error&) {
    return "";
}

// The rich text of a message: rows of texts, pictures and others.
struct Post {
    // Must be named like the key in the JSON, from which it is filled.
    std::vector<json::Array> content;
};
BOOST_DESCRIBE_STRUCT(Post, (), (content))

// Whom "@_user_1" stands for in a message: the event tells it beside the text.
std::string NameOf(const json::Object& event, std::string_view mention) {
    const json::Value* const mentions = ValueAt(event, {"event", "message", "mentions"});
    if (mentions && mentions->is_array())
        for (const json::Value& each : mentions->get_array())
            if (const json::Object* const one = each.if_object(); one && TextAt(*one, {"key"}) == mention)
                return "@" + TextAt(*one, {"name"});
    // A mention that the event doesn't list stays as it was written.
    return std::string(mention);
}

std::string WithNames(const json::Object& event, std::string_view text) {
    constexpr std::string_view kMention = "@_user_";
    std::string named;
    for (std::size_t at = text.find(kMention); at != text.npos; at = text.find(kMention)) {
        // All digits belong to the mention, so "@_user_12" isn't taken for "@_user_1" followed by
        // a 2. At the end of the text the search finds nothing, and the size stands in.
        const std::size_t end = std::min(text.find_first_not_of("0123456789", at + kMention.size()), text.size());
        named += text.substr(0, at);
        named += NameOf(event, text.substr(at, end - at));
        // Goes on behind the mention. Names already inserted are in `named` and so aren't searched
        // again, even if one looks like a mention.
        text.remove_prefix(end);
    }
    return named.append(text);
}

// A mention gives a name and a link its Markdown form, or just its address when the text is empty
// or repeats it. Parts without either, such as pictures, add nothing.
std::string TextOfPart(const json::Object& event, const json::Object& part) {
    const std::string text = TextAt(part, {"text"});
    const std::string address = TextAt(part, {"href"});
    if (TextAt(part, {"tag"}) == "at") return NameOf(event, TextAt(part, {"user_id"}));
    if (address.empty()) return text;
    return text.empty() || text == address ? address : fmt::format("[{}]({})", text, address);
}

// What is written in a post, beside its pictures.
std::string TextOfPost(const json::Object& event, const std::string& content) try {
    const json::Value post = json::Parse(content);
    std::string text = TextAt(json::To<json::Object>(post), {"title"});
    for (const json::Array& row : json::To<Post>(post).content) {
        // Each row begins a new line, so the title "News" with rows "a" and "b" gives
        // "News\na\nb". Without a title, Trim removes the leading break.
        text += '\n';
        for (const json::Value& part : row) text += TextOfPart(event, json::To<json::Object>(part));
    }
    return std::string(base::Trim(text));
} catch (const base::Error&) {
    return "";
}

FeishuApps::App AppOf(const Bot& bot) { return bot.As<FeishuApps::App>(); }

}  // namespace

std::string FeishuBots::BotId(const Bot& bot) const {
    const auto app = bot.As<FeishuApps::App>();
    return BotIdOf(app.appId, app.appSecret);
}

void FeishuBots::Listen(const Bot& bot, MessageFlow& flow, const std::stop_token& stop) {
    // The handler holds `bot` and `flow` by reference, so both must outlive the last event it is
    // given.
    ReceiveEvents(apps_, AppOf(bot), stop, [&](json::Object event) { Receive(bot, flow, std::move(event)); });
}

// The order matters: the token must be blanked before Read, which copies the whole event into the
// message, and groups must be refused before the flow sees them.
void FeishuBots::Receive(const Bot& bot, MessageFlow& flow, json::Object event) {
    const std::string type = TextAt(event, {"header", "event_type"});
    if (type != kMessage && type != kMenuClick) return;
    // With it, others could pretend to be Feishu.
    event["header"].get_object()["token"] = "";
    ChatMessage message;
    // A malformed event is logged and dropped here, so its error doesn't travel up through
    // ReceiveEvents.
    try {
        message = Read(bot, event);
    } catch (const base::Error& error) {
        base::log::Warning("[feishu] ignored: {}", error.what());
        return;
    }
    // Anything but "p2p" counts as a group, even a missing type. The task copies the message, so
    // it doesn't depend on this call's variables. Menu clicks have no such type and skip the
    // check.
    if (type == kMessage && TextAt(event, {"event", "message", "chat_type"}) != "p2p")
        return answers_.Answer(bot, "refuse a message of a group", [this, message] {
            apps_.Reply(AppOf(message.chat.bot), message.id, "Quenrift暂未支持该模式");
        });
    if (message.id.empty() || message.date <= 0)
        return base::log::Warning("[feishu] the message \"{}\" has no id or time, ignored", message.id);
    flow.Receive(*this, bot, message);
}

// Only interprets the event and downloads nothing, so Describe can call it again on the same data.
ChatMessage FeishuBots::Read(const Bot& bot, const json::Object& event) const {
    const bool is_click = TextAt(event, {"header", "event_type"}) == kMenuClick;
    ChatMessage message{.isMenuClick = is_click, .data = json::Text(event)};
    if (is_click) {
        const std::string key = TextAt(event, {"event", "event_key"});
        message.id = TextAt(event, {"header", "event_id"});
        message.sender = TextAt(event, {"event", "operator", "operator_id", "open_id"});
        // A click names no chat, so the sender's id stands for the chat as well as for the address
        // of the answers.
        message.chat = {bot, message.sender, message.sender};
        // Makes a command of the menu's key: "help" and "/help" both become "/help".
        message.text = key.starts_with('/') ? key : "/" + key;
        message.date = NumberIn(TextAt(event, {"header", "create_time"}));
    } else {
        message.id = TextAt(event, {"event", "message", "message_id"});
        message.sender = TextAt(event, {"event", "sender", "sender_id", "open_id"});
        message.chat = {bot, TextAt(event, {"event", "message", "chat_id"}), message.sender};
        const std::string kind = TextAt(event, {"event", "message", "message_type"});
        const std::string content = TextAt(event, {"event", "message", "content"});
        // Texts and places fill `text`, while the words of a post go into `caption`, as they may
        // accompany pictures. For other kinds both stay empty.
        if (kind == "text") message.text = WithNames(event, TextOf(content).value_or(""));
        if (kind == "location") message.text = PlaceIn(content);
        if (kind == "post") message.caption = TextOfPost(event, content);
        message.mayHaveMore = kind == "image";  // Feishu doesn't tell which were sent together
        message.saysNothing = std::ranges::find(kSilentKinds, kind) != std::end(kSilentKinds);
        message.unread = UnreadOf(kind);
        message.wantsAnswer = true;  // only private messages get here
        message.date = NumberIn(TextAt(event, {"event", "message", "create_time"}));
    }
    // Answers go to the sender's open id, so without one nobody could be answered.
    if (message.sender.empty()) base::ThrowInvalid("this Feishu event has no sender");
    message.sentAt = base::Time(std::chrono::milliseconds(message.date));
    return message;
}

// Puts the text where Read will look for it. A message of any kind becomes a text message, but a
// click remains a click, so Read puts a slash before its text if it has none. The data must hold
// an object "event".
json::Object FeishuBots::WithText(json::Object data, const std::string& text) const {
    json::Object& event = data["event"].as_object();
    if (json::Value* const message = event.if_contains("message")) {
        json::Object& written = message->as_object();
        written["message_type"] = "text";
        written["content"] = json::Text(json::Object{{"text", text}});
    } else {
        event["event_key"] = text;
    }
    return data;
}

ai::BotAppResponseData FeishuBots::Describe(const Bot& bot, const json::Object& event, const std::string& command) {
    const ChatMessage message = Read(bot, event);
    const std::string kind = TextAt(event, {"event", "message", "message_type"});
    ai::BotAppResponseData output{
        .command = message.text, .message = {.type = "text"}, .from = {message.sender, "", "private"}};
    const std::string written = TextAt(event, {"event", "message", "content"});
    // A text keeps what Read found in it, and a place needs no step here, as Read has already put
    // it into the text.
    if (kind == "text") {
        // A sample that people write by hand stands for the command, if there is one.
        if (!TextOf(written)) output.command = command.empty() ? written : command;
    } else if (kind != "location") {
        // Unlike in Read, unreadable content throws here, since without its keys there is nothing
        // to download.
        const auto content = json::To<json::Object>(json::Parse(written));
        // Downloads first, then words the notice with the name and path under which the file was
        // saved, which need not be the name it was sent with.
        const auto notice = [&](std::string_view text, std::string_view type) {
            const std::string path = output.files.emplace_back(Download(bot, message.id, type, content));
            return texts_(text, {std::filesystem::path(path).filename().native(), path});
        };
        // A video ("media") is fetched as a "file", since the request for a resource knows only
        // these two types.
        if (kind == "image") output.command = notice("notice_user_uploaded_image", "image");
        else if (kind == "file" || kind == "media") output.command = notice("notice_user_uploaded_file", "file");
        else if (kind == "post") output.command = DescribePost(bot, message, content, output.files);
        else throw UnfitMessage("notice_kind_unread", kind + " is not supported");
    }
    // Set last, so that the message's text equals the command whichever branch chose it.
    output.message.text = output.command;
    return output;
}

std::string FeishuBots::DescribePost(const Bot& bot, const ChatMessage& message, const json::Object& content,
                                     std::vector<std::string>& paths) {
    bool has_pictures = false;
    for (const json::Array& row : json::To<Post>(content).content)
        for (const json::Value& each : row) {
            const auto part = json::To<json::Object>(each);
            if (TextAt(part, {"tag"}) != "img") continue;
            has_pictures = true;
            // One failed picture is logged and skipped, so the others and the text still arrive.
            // The failure of a picture sent alone ends Describe.
            try {
                paths.push_back(Download(bot, message.id, "image", part));
            } catch (const base::Error& error) {
                base::log::Error("[feishu] a picture of the message {} is left out: {}", message.id, error.what());
            }
        }
    if (!has_pictures) return message.caption;
    // Pictures without words get a standard request to describe them. With paths "a.jpg" and
    // "b.jpg" and the caption "Why?", the notice is given "a.jpg、b.jpg。Why?".
    const std::string text = message.caption.empty() ? texts_("notice_please_describe_picture") : message.caption;
    return texts_("notice_user_uploaded_images", {fmt::format("{}。{}", fmt::join(paths, "、"), text)});
}

std::string FeishuBots::Download(const Bot& bot, const std::string& message_id, std::string_view type,
                                 const json::Object& content) {
    // A picture's name isn't read from its content; a random one keeps pictures apart.
    const std::string name = type == "image" ? base::UUID() + ".jpg" : TextAt(content, {"file_name"});
    // "image" looks up "image_key", "file" looks up "file_key".
    const std::string resource = TextAt(content, {fmt::format("{}_key", type)});
    // Filled in by the callback. This may run a second time with a new access token, and then the
    // later path counts.
    std::string path;
    apps_.FetchResource(AppOf(bot), message_id, resource, type, [&](http::Outgoing request) {
        path = files_.Download(bot.project, key, name, std::move(request));
    });
    return path;
}

// The title is ignored, as SendMarkdown sends posts with an empty one. `replyTo` holds the open id
// that Read took from the sender.
void FeishuBots::SayPiece(const Chat& chat, const std::string&, const std::string& piece, const std::stop_token& stop) {
    apps_.SendMarkdown(AppOf(chat.bot), chat.replyTo, piece, stop);
}

// Takes no stop token, so an upload that has begun can't be stopped from here.
void FeishuBots::SendFile(const Chat& chat, const base::NamedFile& file) {
    apps_.SendFile(AppOf(chat.bot), chat.replyTo, file);
}

}  // namespace chat
