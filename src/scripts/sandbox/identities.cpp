/*
 * Derives a system user id from a name by hashing and records it in the database, where it
 * outlasts the process. GetLinuxUserId answers from memory where it can and otherwise calls
 * Record, which looks for a row and, without one, tries to insert candidates until one is
 * accepted.
 */
#include "scripts/sandbox/identities.h"

#include <fmt/format.h>

#include <bit>
#include <charconv>
#include <cstring>

namespace scripts {
namespace {

// MurmurHash3, x86, 32 bits, seed 0.
std::uint32_t Hash(std::string_view text) {
    const auto mix = [](std::uint32_t block) { return std::rotl(block * 0xcc9e2d51U, 15) * 0x1b873593U; };
    std::uint32_t hash = 0;
    std::size_t at = 0;
    for (; at + 4 <= text.size(); at += 4) {
        std::uint32_t block = 0;
        std::memcpy(&block, text.data() + at, 4);
        hash = std::rotl(hash ^ mix(block), 13) * 5 + 0xe6546b64U;
    }
    // Takes the last 0 to 3 bytes, padded with zeros. With none left, mix(0) is 0 and changes
    // nothing.
    std::uint32_t rest = 0;
    std::memcpy(&rest, text.data() + at, text.size() - at);
    hash ^= mix(rest) ^ static_cast<std::uint32_t>(text.size());
    hash = (hash ^ (hash >> 16)) * 0x85ebca6bU;
    hash = (hash ^ (hash >> 13)) * 0xc2b2ae35U;
    return hash ^ (hash >> 16);
}

std::uint32_t ToUser(const std::string& text) {
    std::uint32_t user = 0;
    std::from_chars(text.data(), text.data() + text.size(), user);
    return user;
}

}  // namespace

// Too large a hash loses its last digits, too small a one is raised: 4,294,967,295 ends as
// 4,294,967, and 500 becomes 1,000,500.
std::uint32_t GetValidLinuxUid(std::string_view text) {
    std::uint32_t user = Hash(text);
    while (user < 1'000'000 || user > 9'999'999) user = user > 9'999'999 ? user / 10 : user + 1'000'000;
    return user;
}

std::uint32_t Identities::GetLinuxUserId(const std::string& name) {
    // Held during the database work too, so two threads can't record the same name at once. When
    // Record throws, nothing is remembered and the next call tries again.
    const std::lock_guard lock(mutex_);
    if (const auto known = known_.find(name); known != known_.end()) return known->second;
    const std::uint32_t user = Record(name);
    known_.emplace(name, user);
    return user;
}

std::vector<LinuxUserNamespace> Identities::All() {
    return databases_.Main().Read(
        [](storage::Connection& connection) { return connection.Select<LinuxUserNamespace>("order by id"); });
}

std::uint32_t Identities::Record(const std::string& name) {
    // Each round reads again first, since the insert may have failed because another server
    // recorded this name. Otherwise the next candidate is hashed from a changed text: "shop", then
    // "shop_1", then "shop_2".
    for (int seq = 0;; ++seq) {
        const auto row = databases_.Main().Read([&](storage::Connection& connection) {
            return connection.Find<LinuxUserNamespace>("where `user`=? order by id limit 1", name);
        });
        if (row) return ToUser(row->uid);
        const std::uint32_t user = GetValidLinuxUid(seq == 0 ? name : fmt::format("{}_{}", name, seq));
        try {
            databases_.Main().Write([&](storage::Connection& connection) {
                LinuxUserNamespace fresh{.user = name, .uid = std::to_string(user), .seq = std::to_string(seq)};
                connection.Insert(fresh);
            });
            return user;
        } catch (const storage::DuplicateKey&) {
            // Another name has this id, or another server has just given it to this name.
        }
    }
}

}  // namespace scripts
