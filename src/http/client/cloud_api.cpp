#include "http/client/cloud_api.h"

#include <fmt/format.h>

#include <boost/url/parse.hpp>

#include "base/crypto/crypto.h"
#include "base/time.h"
#include "http/client/client.h"

namespace http {
namespace {

constexpr std::string_view kContentType = "application/json; charset=utf-8";

std::string Day(std::int64_t timestamp) {
    const std::chrono::sys_seconds moment{std::chrono::seconds(timestamp)};
    const std::chrono::year_month_day date(std::chrono::floor<std::chrono::days>(moment));
    return fmt::format("{:04}-{:02}-{:02}", int(date.year()), unsigned(date.month()), unsigned(date.day()));
}

// Without the port, as the vendor's own clients sign it.
std::string HostOf(const std::string& url) {
    const auto parsed = boost::urls::parse_uri(url);
    if (!parsed) base::ThrowInvalid("the address of the cloud service can't be read: " + url);
    return std::string(parsed->encoded_host());
}

struct ServiceError {
    std::string code;
    std::string message;
};
BOOST_DESCRIBE_STRUCT(ServiceError, (), (code, message))

struct Envelope {
    std::optional<json::Object> response;
};
BOOST_DESCRIBE_STRUCT(Envelope, (), (response))

json::Object ReadAnswer(const Response& answer) {
    Envelope envelope;
    try {
        envelope = json::To<Envelope>(json::Parse(answer.body));
    } catch (const base::Error&) {
        // The page of a proxy, or of another site.
    }
    if (!envelope.response)
        base::ThrowInternal(fmt::format("the cloud service answered with status {}", answer.status));
    if (const json::Value* error = envelope.response->if_contains("Error")) {
        const auto refusal = json::To<ServiceError>(*error);
        throw CloudRefusal(refusal.code, refusal.message);
    }
    return *std::move(envelope.response);
}

}  // namespace

// The signature method "TC3-HMAC-SHA256".
std::string CloudApi::Authorization(const std::string& body, std::int64_t timestamp) const {
    constexpr std::string_view kSigned = "content-type;host";
    const std::string day = Day(timestamp);
    const std::string scope = fmt::format("{}/{}/tc3_request", day, service_.name);
    const std::string request = fmt::format("POST\n/\n\ncontent-type:{}\nhost:{}\n\n{}\n{}", kContentType,
                                            HostOf(service_.url), kSigned, base::Sha256(body));
    const std::string text = fmt::format("TC3-HMAC-SHA256\n{}\n{}\n{}", timestamp, scope, base::Sha256(request));
    std::string key = "TC3" + key_.secret;
    for (const std::string_view part :
         {std::string_view(day), std::string_view(service_.name), std::string_view("tc3_request")})
        key = base::HmacSha256(part, key);
    return fmt::format("TC3-HMAC-SHA256 Credential={}/{}, SignedHeaders={}, Signature={}", key_.id, scope, kSigned,
                       base::HmacSha256Hex(text, key));
}

json::Object CloudApi::Send(std::string_view action, const json::Object& parameters,
                            std::chrono::milliseconds time_limit, std::stop_token stop) const {
    const std::int64_t timestamp =
        std::chrono::duration_cast<std::chrono::seconds>(base::Now().time_since_epoch()).count();
    Outgoing request{.method = "POST",
                     .url = service_.url + "/",
                     .body = json::Text(parameters),
                     .timeLimit = time_limit,
                     .redirects = 0,
                     .stop = std::move(stop)};
    request.headers.Add("Content-Type", std::string(kContentType));
    request.headers.Add("Authorization", Authorization(request.body, timestamp));
    request.headers.Add("X-TC-Action", std::string(action));
    request.headers.Add("X-TC-Version", service_.version);
    request.headers.Add("X-TC-Timestamp", std::to_string(timestamp));
    request.headers.Add("X-TC-Language", "zh-CN");
    if (!service_.region.empty()) request.headers.Add("X-TC-Region", service_.region);
    return ReadAnswer(client_.Send(request));
}

}  // namespace http
