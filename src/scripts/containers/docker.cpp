/*
 * Turns calls of the engine's API into HTTP requests. The constructor settles once, from the
 * environment, where the engine is and which keys it takes; each request then goes through Send,
 * which applies the caller's deadline and stop token. Send fails only when no answer comes:
 * judging the status is left to its callers, which differ in what they accept. Both kinds of
 * failure end in ThrowContainerError.
 */
#include "scripts/containers/docker.h"

#include <fmt/format.h>

#include <algorithm>
#include <cstdlib>
#include <limits>

#include "base/reason.h"

namespace scripts {
namespace {

using namespace std::chrono_literals;

std::string Variable(const char* name) {
    const char* value = std::getenv(name);
    return value ? value : "";
}

// Anything below 400 passes, so also the 304 for stopping a container that has already stopped.
void ThrowIfRefused(int status, const std::string& body) {
    if (status < 400) return;
    std::string message = fmt::format("the container engine has answered with status {}: {:.1000}", status, body);
    try {
        message = json::Parse(body).as_object().at("message").as_string();
    } catch (const std::exception&) {
        // It isn't the engine that has answered, or not as it should.
    }
    ThrowContainerError(message);
}

}  // namespace

std::optional<std::filesystem::path> Docker::Keys() {
    const std::string folder = Variable("DOCKER_CERT_PATH");
    return folder.empty() ? std::nullopt : std::optional(std::filesystem::absolute(folder));
}

Docker::Docker() : host_(Variable("DOCKER_HOST")) {
    if (host_.empty()) host_ = "unix:///var/run/docker.sock";
    const auto keys = Keys();
    if (keys) {
        access_.authorities = *keys / "ca.pem";
        access_.certificate = *keys / "cert.pem";
        access_.key = *keys / "key.pem";
    }
    constexpr std::string_view kSocket = "unix://";
    const std::size_t address = host_.find("://");
    if (host_.starts_with(kSocket)) access_.socket = host_.substr(kSocket.size());
    url_ = !access_.socket.empty()
               ? "http://docker"
               : (keys ? "https://" : "http://") + (address == std::string::npos ? host_ : host_.substr(address + 3));
    if (const std::string version = Variable("DOCKER_API_VERSION"); !version.empty()) url_ += "/v" + version;
}

http::Response Docker::Send(const std::string& method, const std::string& path, const Limit& limit,
                            const json::Value& body, std::function<void(std::string_view)> on_body) {
    // A deadline that has passed leaves zero or less, which is raised to 1 ms; a rest of 0.4 ms is
    // rounded up to the same.
    const auto left = std::chrono::ceil<std::chrono::milliseconds>(limit.deadline - std::chrono::steady_clock::now());
    // The size limit is chosen before on_body is moved from, as initializers run in this order. A
    // body taken in pieces has no limit here: its receiver decides when to stop.
    http::Outgoing request{.method = method,
                           .url = url_ + path,
                           .timeLimit = std::max(left, 1ms),
                           .sizeLimit = on_body ? std::numeric_limits<std::size_t>::max() : http::kMaxAnswerBytes,
                           .redirects = 0,
                           .stop = limit.stop,
                           .access = access_,
                           .onBody = std::move(on_body)};
    if (!body.is_null()) {
        request.headers.Add("Content-Type", "application/json");
        request.body = json::Text(body);
    }
    // Read's Enough isn't a base::Error and so passes through this catch.
    try {
        return client_.Send(request);
    } catch (const base::Error& error) {
        ThrowContainerError(fmt::format("no answer from the container engine at {}: {}", host_, error.what()));
    }
}

std::string Docker::Call(const std::string& method, const std::string& path, const Limit& limit,
                         const json::Value& body) {
    http::Response answer = Send(method, path, limit, body);
    ThrowIfRefused(answer.status, answer.body);
    return std::move(answer.body);
}

// Call stays outside the try, so that a refusal keeps the engine's own message. A missing place
// counts as an unreadable answer.
json::Value Docker::Ask(const std::string& method, const std::string& path, const Limit& limit,
                        std::string_view place) {
    const std::string answer = Call(method, path, limit);
    try {
        return json::Parse(answer).at_pointer(place);
    } catch (const std::exception&) {
        ThrowContainerError(fmt::format("the container engine's answer can't be read: {:.1000}", answer));
    }
}

bool Docker::Try(const std::string& method, const std::string& path, const Limit& limit) {
    const http::Response answer = Send(method, path, limit, nullptr);
    if (answer.status != 404) ThrowIfRefused(answer.status, answer.body);
    return answer.status != 404;
}

// The client's callback returns nothing, so an exception is what ends the transfer early. Read
// then returns normally, and the caller has to remember that it has refused a piece.
void Docker::Read(const std::string& path, const Limit& limit, const std::function<bool(std::string_view)>& receive) {
    struct Enough {};
    try {
        const http::Response answer = Send("GET", path, limit, nullptr, [&](std::string_view piece) {
            if (!receive(piece)) throw Enough();
        });
        ThrowIfRefused(answer.status, answer.body);
    } catch (const Enough&) {
    }
}

// The label a=b gives {"label":["a=b"]}, percent-encoded because quotes, braces and a folder's own
// characters can't stand in a query as they are.
std::string LabelFilter(std::string_view label) {
    return "filters=" + http::EncodePercent(json::Text(json::Object{{"label", json::Array{json::Value(label)}}}));
}

void ThrowContainerError(const std::string& message) {
    base::ThrowInternal(message, base::Because("container").Quoting(message));
}

}  // namespace scripts
