#pragma once

#include <string>
#include <string_view>

#include "accounts/projects/api_key.h"
#include "http/message.h"

namespace accounts {
class ApiKeys;
}

namespace api {

// Method, path, canonical query and time stamp, one a line. The body isn't covered. Callers sign these bytes with
// HMAC-SHA256 under their key's secret and send the result as 64 lower-case hexadecimal digits.
std::string StringToSign(const http::Request& request, std::string_view timestamp);

// Returns the key that signed the request. Throws Error with a text for the caller.
accounts::ApiKey VerifyApiKeySignature(const http::Request& request, accounts::ApiKeys& keys);

}  // namespace api
