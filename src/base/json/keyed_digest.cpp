// The library's own source, built here with another digest of an object's keys: anybody can work out keys that share a
// bucket under its own, and half a megabyte of them would keep a core busy for seconds.

#include <boost/json/detail/config.hpp>
#include <boost/json/detail/digest.hpp>

#include <bit>
#include <cstddef>
#include <cstdint>
#include <cstring>
#include <string>
#include <type_traits>

#include "base/crypto/crypto.h"

namespace {

// SipHash-1-3, whose results nobody can foresee without the key.
class Digest {
public:
    Digest(std::uint64_t first, std::uint64_t second)
        : v0_(first ^ 0x736f6d6570736575),
          v1_(second ^ 0x646f72616e646f6d),
          v2_(first ^ 0x6c7967656e657261),
          v3_(second ^ 0x7465646279746573) {}

    void Add(std::uint64_t word) {
        v3_ ^= word;
        Mix();
        v0_ ^= word;
    }

    std::uint64_t Finish() {
        v2_ ^= 0xff;
        for (int round = 0; round < 3; ++round) Mix();
        return v0_ ^ v1_ ^ v2_ ^ v3_;
    }

private:
    void Mix() {
        v0_ += v1_;
        v2_ += v3_;
        v1_ = std::rotl(v1_, 13) ^ v0_;
        v3_ = std::rotl(v3_, 16) ^ v2_;
        v0_ = std::rotl(v0_, 32);
        v2_ += v1_;
        v0_ += v3_;
        v1_ = std::rotl(v1_, 17) ^ v2_;
        v3_ = std::rotl(v3_, 21) ^ v0_;
        v2_ = std::rotl(v2_, 32);
    }

    std::uint64_t v0_, v1_, v2_, v3_;
};

template <class Word>
std::uint64_t Load(const char* from) {
    Word word;
    std::memcpy(&word, from, sizeof word);
    return word;
}

// Fewer than eight bytes. A copy of any length would take longer than the digest.
std::uint64_t LoadEnd(const char* from, std::size_t size) {
    if (size >= 4) return Load<std::uint32_t>(from) | Load<std::uint32_t>(from + size - 4) << 8 * (size - 4);
    std::uint64_t word = 0;
    while (size > 0) word = word << 8 | static_cast<unsigned char>(from[--size]);
    return word;
}

}  // namespace

// In place of the template in the library's header.
template <>
std::size_t boost::json::detail::digest(const char* begin, const char* end, std::size_t salt) noexcept {
    using Word = std::uint64_t;
    static const std::string kSecret = base::RandomBytes(2 * sizeof(Word));
    const auto size = static_cast<std::size_t>(end - begin);
    Digest digest(Load<Word>(kSecret.data()) ^ salt, Load<Word>(kSecret.data() + sizeof(Word)));
    for (; end - begin >= 8; begin += 8) digest.Add(Load<Word>(begin));
    digest.Add(LoadEnd(begin, size % 8) | Word{size} << 56);
    return digest.Finish();
}

namespace boost::json::detail {

template <class Letters>
concept NoPointer = !std::is_pointer_v<Letters>;

// Of a part of a JSON pointer, in which "~1" stands for a slash. The library reads it letter by letter.
template <NoPointer Letters>
std::size_t digest(Letters begin, Letters end, std::size_t salt) noexcept {
    std::string key;
    for (; begin != end; ++begin) key += *begin;
    return digest<const char*>(key.data(), key.data() + key.size(), salt);
}

}  // namespace boost::json::detail

#include <boost/json/src.hpp>
