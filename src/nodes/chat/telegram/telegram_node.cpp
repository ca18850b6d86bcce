#include "nodes/chat/telegram/telegram_node.h"

#include <fmt/format.h>

#include <charconv>

#include "accounts/credentials/credentials.h"
#include "base/text/values.h"
#include "chat/bots/chat_files.h"
#include "config/settings.h"
#include "http/client/client.h"

namespace nodes {
namespace {

using namespace std::chrono_literals;

bool IsAddress(const std::string& place) {
    const std::string lower = base::Lower(place);
    return lower.starts_with("http://") || lower.starts_with("https://");
}

// The last part of an address, as a file's name.
std::string NameIn(const std::string& address) {
    const std::string path = address.substr(0, address.find_first_of("?#"));
    const std::string last = path.substr(path.rfind('/') + 1);
    std::string name = http::DecodePercent(last, true).value_or(last);
    name.erase(0, name.rfind('/') + 1);
    return name.empty() ? "file" : name;
}

void CheckSize(const std::string& name, std::uint64_t size, std::uint64_t max) {
    if (size > max) base::ThrowInternal(fmt::format("{} has {} bytes, and may have {} at most", name, size, max));
}

}  // namespace

TelegramNode::TelegramNode(const engine::NodeSetup& setup, accounts::Credentials& credentials, http::Client& client,
                           const config::CmdFlag& settings, std::optional<chat::TelegramToken> bot)
    : SendingNode(setup),
      telegram_(client, settings.chatUrls.at("TelegramApiUrl")),
      bot_(bot ? *std::move(bot)
               : credentials.Need<chat::TelegramToken>(Execution().Record().project, "telegram",
                                                       Settings().Integer("cred"), App().name)),
      client_(client) {
    if (bot_.accessToken.empty()) Refuse("access token should be set", base::Because("empty").At("cred"));
}

std::int64_t TelegramNode::Id(std::string_view key) const {
    const std::string text = Settings().Trimmed(key);
    if (text.empty()) Refuse(fmt::format("{} should be set", key), base::Because("empty").At(key));
    std::int64_t id = 0;
    const auto [end, fault] = std::from_chars(text.data(), text.data() + text.size(), id);
    return fault == std::errc() && end == text.data() + text.size() ? id : 0;
}

chat::Telegram::Content TelegramNode::Load(const chat::ChatFiles& files, const engine::FilledText& named,
                                           std::uint64_t max) const {
    const std::string& place = named.text;
    if (!IsAddress(place)) {
        const base::Folder::PlainFile found = files.Open(Execution(), named);
        CheckSize(place, found.size, max);
        return {std::filesystem::path(place).filename().native(), found.Read()};
    }
    const http::Response response =
        client_.Send({.url = place, .timeLimit = 10min, .sizeLimit = max, .stop = StopToken()});
    if (response.status < 200 || response.status >= 300)
        base::ThrowInternal(fmt::format("the file can't be fetched (status {})", response.status),
                            base::Because("status").With("status", std::to_string(response.status)));
    return {NameIn(place), response.body};
}

}  // namespace nodes
