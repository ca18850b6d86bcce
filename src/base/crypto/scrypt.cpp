/*
 * Derives a 32-byte key from a password through OpenSSL's scrypt, within a fixed memory limit.
 */
#include "base/crypto/scrypt.h"

#include <openssl/evp.h>

#include <cstdint>

#include "base/error.h"

namespace base {

std::string Scrypt(std::string_view password, std::string_view salt, int log_cost) {
    constexpr int kMaxLogCost = 18;
    // 512 MB, twice the 128 * 8 * 2^18 bytes of the largest table, since OpenSSL counts its
    // smaller buffers too.
    constexpr std::uint64_t kMaxMemory = std::uint64_t{2048} << kMaxLogCost;
    std::string key(32, '\0');
    // Checked first, so the shift below stays in range.
    if (log_cost < 1 || log_cost > kMaxLogCost ||
        EVP_PBE_scrypt(password.data(), password.size(), reinterpret_cast<const unsigned char*>(salt.data()),
                       salt.size(), std::uint64_t{1} << log_cost, 8, 1, kMaxMemory,
                       reinterpret_cast<unsigned char*>(key.data()), key.size()) != 1)
        throw Error(codes::kInternal, std::string(codes::kInternal), "scrypt failed");
    return key;
}

}  // namespace base
