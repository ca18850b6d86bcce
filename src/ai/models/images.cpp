#include "ai/models/images.h"

#include <fmt/format.h>

#include <algorithm>

#include "base/crypto/crypto.h"
#include "base/reason.h"
#include "base/text/values.h"
#include "http/client/client.h"

namespace ai {
namespace {

constexpr std::size_t kMaxBytes = 10 << 20;
constexpr std::string_view kData = "data:";

// Others may have chosen the address, or where it leads: nobody is to see what only this server reaches.
http::Response Fetch(http::Client& client, const std::string& address, const std::stop_token& stop) try {
    return client.Send({.url = address, .sizeLimit = kMaxBytes, .publicOnly = true, .stop = stop});
} catch (const base::Error& error) {
    if (error.what() != http::kInnerAddress) throw;
    base::ThrowInternal(fmt::format("GET {}: {}", http::WithoutSecrets(address), error.what()),
                        base::Because("inner_image"));
}

std::string Load(http::Client& client, const std::string& address, const std::stop_token& stop) {
    const http::Response answer = Fetch(client, address, stop);
    const std::string label = "GET " + http::WithoutSecrets(address);
    if (answer.status != 200)
        base::ThrowInternal(fmt::format("{}: status {}", label, answer.status),
                            base::Because("status").With("status", std::to_string(answer.status)));
    std::string_view type = answer.headers.Get("Content-Type");
    type = base::Trim(type.substr(0, type.find(';')));
    if (!type.starts_with("image/")) base::ThrowInternal(label + ": this is no image", base::Because("no_image"));
    return fmt::format("{}{};base64,{}", kData, type, base::Base64(answer.body));
}

}  // namespace

Image ReadDataUrl(std::string_view address) {
    constexpr std::string_view kMark = ";base64,";
    const auto mark = address.find(kMark);
    if (!address.starts_with(kData) || mark == address.npos) return {};
    return {address.substr(kData.size(), mark - kData.size()), address.substr(mark + kMark.size())};
}

bool HasImages(const std::vector<Message>& messages) {
    return std::ranges::any_of(messages, [](const Message& message) { return !message.images.empty(); });
}

std::optional<Request> WithLoadedImages(http::Client& client, const Request& request) {
    const auto is_address = [](const std::string& image) { return !image.starts_with(kData); };
    const auto has_address = [&](const Message& message) { return std::ranges::any_of(message.images, is_address); };
    if (std::ranges::none_of(request.messages, has_address)) return std::nullopt;
    Request loaded = request;
    for (Message& message : loaded.messages)
        for (std::string& image : message.images)
            if (is_address(image)) image = Load(client, image, request.stop);
    return loaded;
}

}  // namespace ai
