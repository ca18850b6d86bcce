#include "ai/models/refused.h"

#include <fmt/format.h>

#include "base/utf8.h"
#include "base/values.h"
#include "http/client.h"

namespace ai {
namespace {

constexpr std::size_t kMaxQuoted = 4096;

std::string Quote(std::string body, const std::string& key) {
    for (auto at = body.find(key); !key.empty() && at != body.npos; at = body.find(key, at))
        body.replace(at, key.size(), "***");
    return std::string(base::FirstBytes(body, kMaxQuoted));
}

base::Reason ReasonOf(int status, const std::string& body, const std::string& model) {
    const bool names_model = base::Lower(body).find("model") != std::string::npos;
    switch (status) {
        case 401:
        case 403: return base::Because("model_key").At("cred");
        case 404:
            if (names_model) return base::Because("model_name").At("model").With("name", model);
            return base::Because("model_address");
        case 429: return base::Because("model_limit").Quoting(body);
        default: return base::Because("model_refused").Quoting(body);
    }
}

}  // namespace

ModelError Refused(const std::string& address, int status, const std::string& body, const std::string& api_key,
                   const std::string& model) {
    const std::string quoted = Quote(body, api_key);
    return {ModelError::Kind::Refused,
            fmt::format("POST \"{}\": {}{}", http::WithoutSecrets(address), status ? fmt::format("{} ", status) : "",
                        quoted),
            ReasonOf(status, quoted, model), status};
}

}  // namespace ai
