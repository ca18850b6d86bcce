/*
 * Turns a process's shared settings into text for its row, and compares them with the text of
 * another row. A plain value is stored as it is; a secret becomes a salt followed by its scrypt
 * digest, and is checked by computing the digest again with the salt from the other row. Both ways
 * share one cache of digests, which has no lock, so calls must not overlap.
 */
#include "state/members/agreement.h"

#include <fmt/format.h>
#include <openssl/evp.h>

#include "base/crypto/crypto.h"
#include "base/error.h"
#include "base/json/json.h"

namespace state {
namespace {

using Values = std::map<std::string, std::string>;

constexpr std::size_t kSaltLength = 32;  // a digest's text begins with its salt

std::string Scrypt(const std::string& secret, const std::string& salt) {
    // Each digest takes 128 * 16384 * 8 bytes, 16 MiB, which fits OpenSSL's default limit, chosen
    // by the 0 below.
    constexpr std::uint64_t kCost = 1 << 14, kBlockSize = 8, kParallel = 1;
    std::string digest(12, '\0');
    if (!EVP_PBE_scrypt(secret.data(), secret.size(), reinterpret_cast<const unsigned char*>(salt.data()), salt.size(),
                        kCost, kBlockSize, kParallel, 0, reinterpret_cast<unsigned char*>(digest.data()),
                        digest.size()))
        base::ThrowInternal("scrypt failed");
    return base::Base64(digest);
}

}  // namespace

std::string Agreement::Text() {
    Values values;
    for (const SharedSetting& setting : settings_) {
        const auto& known = digests_[setting.name];
        if (!setting.isSecret) values[setting.name] = setting.value;
        else
            values[setting.name] =
                Digest(setting, known.empty() ? base::RandomHex(kSaltLength / 2) : known.begin()->first);
    }
    return json::Text(json::ToValue(values));
}

std::optional<std::string> Agreement::FindDifference(const std::string& text) {
    const auto values = json::To<Values>(json::Parse(text));
    for (const SharedSetting& setting : settings_) {
        // A member of another version may know other settings.
        const auto theirs = values.find(setting.name);
        if (theirs == values.end()) continue;
        // A text shorter than a salt can't match either: ours is then that text plus a digest.
        if (setting.isSecret && theirs->second != Digest(setting, theirs->second.substr(0, kSaltLength)))
            return setting.name + " differs";
        if (!setting.isSecret && theirs->second != setting.value)
            return fmt::format("{} is \"{}\" here and \"{}\" there", setting.name, setting.value, theirs->second);
    }
    return std::nullopt;
}

const std::string& Agreement::Digest(const SharedSetting& setting, const std::string& salt) {
    // Empty means not computed yet, also after scrypt has thrown. Map nodes don't move, so the
    // returned reference stays valid.
    std::string& digest = digests_[setting.name][salt];
    if (digest.empty()) digest = salt + Scrypt(setting.value, salt);
    return digest;
}

}  // namespace state
