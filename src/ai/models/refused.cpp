/*
 * Turns a provider's error answer into a ModelError with a technical message and a reason.
 * Refused() first masks the key and shortens the body through Quote(), then passes only that
 * quoted text to ReasonOf(), so the message and the reason quote the same masked text.
 */
#include "ai/models/refused.h"

#include <fmt/format.h>

#include <boost/algorithm/string/replace.hpp>

#include <algorithm>

#include "base/text/utf8.h"
#include "base/text/values.h"
#include "http/client/client.h"

namespace ai {
namespace {

constexpr std::size_t kMaxQuoted = 4096;
constexpr std::string_view kMask = "***";

// Each provider has its own way to say that the conversation is longer than the model can read.
constexpr std::string_view kWindowWords[] = {"context length",    "context_length",   "context window",
                                             "maximum context",   "too long",         "too many tokens",
                                             "input token count", "max_prompt_tokens"};

void Mask(std::string& text, const std::string& key) {
    // The search goes on behind the mask, or a key such as "*" would be found in it again without
    // end. An empty key would match everywhere and is left out.
    for (auto at = text.find(key); !key.empty() && at != text.npos; at = text.find(key, at + kMask.size()))
        text.replace(at, key.size(), kMask);
}

std::string Quote(std::string body, const std::string& key) {
    // Masking comes before the cut, since a key that straddles the limit would otherwise be left
    // in part.
    Mask(body, key);
    if (key.find('/') != key.npos) Mask(body, boost::replace_all_copy(key, "/", "\\/"));  // as some write it in JSON
    return std::string(base::FirstBytes(body, kMaxQuoted));
}

base::Reason ReasonOf(int status, const std::string& body, const std::string& model) {
    // In lower case, because the words that are searched for are written so.
    const std::string text = base::Lower(body);
    const auto names = [&](std::string_view word) { return text.find(word) != text.npos; };
    switch (status) {
        case 401:
        case 403: return base::Because("model_key").At("cred");
        case 404:
            if (names("model")) return base::Because("model_name").At("model").With("name", model);
            return base::Because("model_address");
        case 429: return base::Because("model_limit").Quoting(body);
        default: break;
    }
    // Comes before the search for words, so that a server's failure isn't taken for a conversation
    // that is too long.
    if (status >= 500) return base::Because("model_down").Quoting(body);
    if (names("api key not valid")) return base::Because("model_key").At("cred");  // Google says so with status 400
    if (std::ranges::any_of(kWindowWords, names)) return base::Because("model_window").Quoting(body);
    // A successful status with a body that isn't a JSON object, such as a web page, suggests that
    // something else answers at this address.
    if (status < 400 && !base::Trim(text).starts_with('{')) return base::Because("model_address");
    return base::Because("model_refused").Quoting(body);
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
