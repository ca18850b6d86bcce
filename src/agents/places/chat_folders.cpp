#include "agents/places/chat_folders.h"

#include <algorithm>

#include "base/crypto/crypto.h"

namespace agents {
namespace {

namespace fs = std::filesystem;

constexpr std::string_view kRunPrefix = "run-";
constexpr std::size_t kDigestSize = 32;
// The uids of runs have at least so many digits; a date that people write has fewer.
constexpr std::size_t kUidSize = 18;

bool HasOnly(std::string_view text, std::string_view allowed) { return text.find_first_not_of(allowed) == text.npos; }

}  // namespace

// The ids of people may hold any characters.
fs::path ChatFolder(const std::string& platform, const std::string& person) {
    return fs::path(kChats) / (platform.empty() ? std::string(kRunPrefix) + person
                                                : base::Sha256(platform + "#" + person).substr(0, kDigestSize));
}

bool IsChatFolder(std::string_view name) {
    return RunOfChatFolder(name) || (name.size() == kDigestSize && HasOnly(name, "0123456789abcdef"));
}

std::optional<std::string> RunOfChatFolder(std::string_view name) {
    if (!name.starts_with(kRunPrefix)) return std::nullopt;
    name.remove_prefix(kRunPrefix.size());
    return name.size() >= kUidSize && HasOnly(name, "0123456789") ? std::optional(std::string(name)) : std::nullopt;
}

}  // namespace agents
