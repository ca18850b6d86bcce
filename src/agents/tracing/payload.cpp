/*
 * Packs the texts of a model's call for storage, unpacks them again, and cuts a prompt down to one
 * line. Packing picks one encoding for request and response together, because the row has a single
 * field for it, and decoding either text needs that field.
 */
#include "agents/tracing/payload.h"

#include <re2/re2.h>

#include "base/crypto/crypto.h"
#include "base/gzip.h"
#include "base/text/utf8.h"
#include "base/text/values.h"

namespace agents {
namespace {

constexpr std::size_t kMaxPlain = 16 << 10;
constexpr std::size_t kMaxPrompt = 200;

}  // namespace

void PackPayloads(std::string_view request, std::string_view response, AgentTraceLLMCall& call) {
    // Both sizes are taken before the cut, so they tell the full length even of a truncated text.
    call.requestBytes = std::ssize(request);
    call.responseBytes = std::ssize(response);
    call.truncated = request.size() > kMaxPayload || response.size() > kMaxPayload;
    const bool is_long = request.size() > kMaxPlain || response.size() > kMaxPlain;
    call.encoding = is_long ? "gzip" : "plain";
    const auto pack = [&](std::string_view text) {
        const std::string_view kept = base::FirstBytes(text, kMaxPayload);
        // An empty text stays empty even under "gzip", and decoding returns it unchanged.
        return is_long && !kept.empty() ? base::Base64(base::Gzip(kept)) : std::string(kept);
    };
    call.requestJson = pack(request);
    call.responseJson = pack(response);
}

std::string DecodeTracePayload(const std::string& payload, std::string_view encoding) {
    if (encoding != "gzip" || payload.empty()) return payload;
    std::string bytes;
    try {
        bytes = base::FromBase64(payload);
    } catch (const base::Error&) {
        return payload;
    }
    return bytes.starts_with("\x1F\x8B") ? base::Gunzip(bytes, kMaxPayload) : payload;
}

std::string ShortTracePrompt(std::string_view text) {
    static const RE2 image(R"(data:image/[^\s)]+)");
    static const RE2 white(R"(\s+)");
    std::string prompt(base::FirstBytes(text, kMaxPayload));
    // Pictures go first, so that a long data URL doesn't use up the 200 characters.
    RE2::GlobalReplace(&prompt, image, kTracedImage);
    std::string_view line = base::Trim(prompt);
    line = base::Trim(line.substr(0, line.find('\n')));
    std::string words(line);
    RE2::GlobalReplace(&words, white, " ");
    const std::string_view first = base::FirstCharacters(words, kMaxPrompt);
    return std::string(first) + (first.size() < words.size() ? "…" : "");
}

}  // namespace agents
