/*
 * Checks that a request was signed with the secret of an API key, and returns that key. The signed
 * text is built from the method, path, query and timestamp, so a client must build it in just the
 * same way. Cheap checks come first: the headers, then the clock, then the key, and the signature
 * last.
 */
#include "api/frame/authentication/signature.h"

#include <charconv>
#include <ctime>
#include <map>

#include "accounts/projects/api_keys.h"
#include "base/crypto/crypto.h"
#include "base/error.h"

namespace api {

namespace {

// In seconds, and applied both ways: a client's clock may be five minutes slow or fast.
constexpr std::int64_t kClockTolerance = 300;

std::int64_t ReadTimestamp(std::string_view text) {
    // from_chars takes a minus sign but no plus, so the plus is dropped first.
    if (text.starts_with('+')) text.remove_prefix(1);
    std::int64_t seconds = 0;
    const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), seconds);
    // The whole text must be a number: "17x" stops early and is refused, as are an empty text and
    // one too large for 64 bits.
    if (error != std::errc() || end != text.data() + text.size())
        throw base::Error(base::codes::kInvalidParams, "invalid X-Timestamp");
    return seconds;
}

}  // namespace

// For GET on "/files" with the query b=2&a=1&a=3 and timestamp 1700000000, the four lines are
// "GET", "/files", "a=1&b=2" and "1700000000". The map sorts by name, so the order sent doesn't
// matter. Without a query the third line is empty but still there.
std::string StringToSign(const http::Request& request, std::string_view timestamp) {
    std::map<std::string_view, std::string_view> query;
    for (const auto& [name, value] : request.query.All()) query.emplace(name, value);  // keeps the first of a name

    std::string line;
    for (const auto& [name, value] : query) line.append(line.empty() ? "" : "&").append(name).append("=").append(value);
    return request.method + "\n" + request.path + "\n" + line + "\n" + std::string(timestamp);
}

accounts::ApiKey VerifyApiKeySignature(const http::Request& request, accounts::ApiKeys& keys) {
    const std::string_view secret_id = request.headers.Get("X-Secret-Id");
    const std::string_view timestamp = request.headers.Get("X-Timestamp");
    const std::string_view signature = request.headers.Get("X-Signature");
    if (secret_id.empty() || timestamp.empty() || signature.empty())
        throw base::Error(base::codes::kInvalidParams,
                          "missing required headers: X-Secret-Id, X-Timestamp, X-Signature");

    const std::int64_t now = std::time(nullptr);
    const std::int64_t sent = ReadTimestamp(timestamp);
    if (sent < now - kClockTolerance || sent > now + kClockTolerance)
        throw base::Error(base::codes::kInvalidParams, "request expired, timestamp out of range");

    const auto key = keys.ValidateApiKey(secret_id);
    if (!key) throw base::Error(base::codes::kPermissionDenied, "invalid or disabled secret_id");
    // The timestamp is signed as the text that was sent, not as the number read from it, so a
    // leading plus belongs to the signed text.
    if (!base::SameSecret(base::HmacSha256Hex(StringToSign(request, timestamp), key->secretKey), signature))
        throw base::Error(base::codes::kPermissionDenied, "signature verification failed");
    return *key;
}

}  // namespace api
