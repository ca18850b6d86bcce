/*
 * Wraps OpenSSL for digests, HMAC, AES and DES, Base64, random values, signatures and the
 * comparison of secrets. The public functions are thin and meet in a few helpers: HexDigest for
 * the digests, Transform for both ciphers, RandomBytes for whatever is random. Text forms are
 * added at the edge: AesEncrypt gives Base64 and DesEncrypt gives hex, while the functions for
 * blocks take and return raw bytes. A failing digest, cipher or random source throws an Error, but
 * IsEd25519Signature just answers false. No state is kept between calls.
 */
#include "base/crypto/crypto.h"

#include <openssl/crypto.h>
#include <openssl/evp.h>
#include <openssl/hmac.h>
#include <openssl/rand.h>

#include <array>
#include <climits>
#include <cstring>
#include <memory>
#include <optional>

#include "base/error.h"
#include "base/text/values.h"

namespace base {
namespace {

const unsigned char* Bytes(std::string_view text) { return reinterpret_cast<const unsigned char*>(text.data()); }
unsigned char* Bytes(std::string& text) { return reinterpret_cast<unsigned char*>(text.data()); }

// OpenSSL takes sizes as int, and Base64 output is a third longer than its input.
void RequireShort(std::size_t size) {
    // Half of INT_MAX leaves room for that growth: 1073741823 bytes become 1431655764 characters,
    // which still fit an int.
    if (size > INT_MAX / 2) throw Error(codes::kInternal, "too long for one cipher or text");
}

std::string Hex(std::string_view bytes) {
    static constexpr std::string_view kDigits = "0123456789abcdef";
    std::string text;
    text.reserve(bytes.size() * 2);
    for (const unsigned char byte : bytes) {
        // The high four bits come first: the byte 0xA7 becomes "a7".
        text += kDigits[byte >> 4];
        text += kDigits[byte & 15];
    }
    return text;
}

std::string HexDigest(std::string_view text, const EVP_MD* kind) {
    // Has room for the longest digest. OpenSSL reports in size how much this kind has filled, and
    // only that becomes hex: 32 bytes, and so 64 digits, for SHA-256.
    std::string digest(EVP_MAX_MD_SIZE, '\0');
    unsigned int size = 0;
    if (!EVP_Digest(text.data(), text.size(), Bytes(digest), &size, kind, nullptr))
        throw Error(codes::kInternal, "the digest failed");
    return Hex(std::string_view(digest).substr(0, size));
}

// Accepts only the one text that Base64 itself would write for the bytes. OpenSSL counts padding
// as zero bytes: "QQ==" decodes to three bytes, of which two are cut off, and "A" remains.
std::optional<std::string> DecodeBase64(std::string_view text) {
    if (text.size() % 4 != 0) return std::nullopt;
    RequireShort(text.size());
    std::string bytes(text.size() / 4 * 3, '\0');
    const int size = EVP_DecodeBlock(Bytes(bytes), Bytes(text), static_cast<int>(text.size()));
    if (size < 0) return std::nullopt;
    const std::size_t padding = text.ends_with("==") ? 2 : text.ends_with('=') ? 1 : 0;
    if (static_cast<std::size_t>(size) != bytes.size()) return std::nullopt;
    bytes.resize(bytes.size() - padding);
    // OpenSSL forgives surrounding white space and misplaced padding.
    if (Base64(bytes) != text) return std::nullopt;
    return bytes;
}

enum class Direction { Decrypt, Encrypt };

enum class Padding { None, Pkcs7 };

// Runs a whole input through a cipher. Without padding the input must consist of whole blocks, or
// the final step fails. With Pkcs7, decryption also throws if the padding it finds is malformed,
// which is the usual sign of a wrong key.
std::string Transform(const EVP_CIPHER* cipher, std::string_view key, std::string_view vector, std::string_view input,
                      Direction direction, Padding padding) {
    RequireShort(input.size());
    const std::unique_ptr<EVP_CIPHER_CTX, decltype(&EVP_CIPHER_CTX_free)> context(EVP_CIPHER_CTX_new(),
                                                                                  EVP_CIPHER_CTX_free);
    // Padding can add up to a whole block: 16 bytes encrypted with AES become 32. The final step
    // writes behind what the update has written, and the sum of both sizes is the true length.
    std::string output(input.size() + EVP_MAX_BLOCK_LENGTH, '\0');
    int size = 0;
    int rest = 0;
    // The order matters: each call needs the ones before it to have worked, and the chain stops at
    // the first failure.
    if (!context ||
        !EVP_CipherInit_ex(context.get(), cipher, nullptr, Bytes(key), Bytes(vector),
                           direction == Direction::Encrypt) ||
        !EVP_CIPHER_CTX_set_padding(context.get(), padding == Padding::Pkcs7) ||
        !EVP_CipherUpdate(context.get(), Bytes(output), &size, Bytes(input), static_cast<int>(input.size())) ||
        !EVP_CipherFinal_ex(context.get(), Bytes(output) + size, &rest))
        throw Error(codes::kInternal,
                    direction == Direction::Encrypt ? "the text can't be encrypted" : "the secret can't be decrypted");
    output.resize(static_cast<std::size_t>(size) + static_cast<std::size_t>(rest));
    return output;
}

std::string Aes(std::string_view key, std::string_view input, Direction direction, Padding padding) {
    // The length of the key picks the variant. OpenSSL gets only a pointer and reads as many bytes
    // as the cipher needs, so any other length must be refused before the call.
    const EVP_CIPHER* cipher = key.size() == 16   ? EVP_aes_128_cbc()
                               : key.size() == 24 ? EVP_aes_192_cbc()
                               : key.size() == 32 ? EVP_aes_256_cbc()
                                                  : nullptr;
    if (!cipher) throw Error(codes::kInternal, "the cipher key must have 16, 24 or 32 bytes");
    return Transform(cipher, key, key, input, direction, padding);
}

constexpr std::size_t kDesBlock = 8;

// OpenSSL has single DES only in a module that many systems lack. Triple DES with one key does the same.
std::string Des(std::string_view key, std::string_view blocks, Direction direction) {
    // OpenSSL isn't told the key's length, so it is checked here. The three copies make up the 24
    // bytes that triple DES reads.
    if (key.size() != kDesBlock) throw Error(codes::kInternal, "the cipher key must have 8 bytes");
    const std::string tripled = std::string(key).append(key).append(key);
    // Triple DES encrypts, decrypts and encrypts again. With equal keys the first two steps cancel
    // out, and a single encryption remains.
    return Transform(EVP_des_ede3_ecb(), tripled, {}, blocks, direction, Padding::None);
}

}  // namespace

std::string MD5(std::string_view text) { return HexDigest(text, EVP_md5()); }
std::string Sha1(std::string_view text) { return HexDigest(text, EVP_sha1()); }
std::string Sha256(std::string_view text) { return HexDigest(text, EVP_sha256()); }

std::string HmacSha256(std::string_view message, std::string_view key) {
    // Only the key needs this check: HMAC takes its length as int, but the message's as size_t.
    RequireShort(key.size());
    std::array<unsigned char, EVP_MAX_MD_SIZE> digest;
    unsigned int size = 0;
    // An empty view may hold a null pointer, which means something else to OpenSSL.
    const char* bytes = key.empty() ? "" : key.data();
    if (!HMAC(EVP_sha256(), bytes, static_cast<int>(key.size()), Bytes(message), message.size(), digest.data(), &size))
        throw Error(codes::kInternal, "the digest failed");
    // These are raw bytes that may include zeros, so the size must go along with the pointer.
    return {reinterpret_cast<const char*>(digest.data()), size};
}

std::string HmacSha256Hex(std::string_view message, std::string_view key) { return Hex(HmacSha256(message, key)); }

std::string AesEncrypt(std::string_view key, std::string_view plain) {
    return Base64(Aes(key, plain, Direction::Encrypt, Padding::Pkcs7));
}

std::string AesDecrypt(std::string_view key, std::string_view cipher) {
    const auto bytes = DecodeBase64(cipher);
    if (!bytes) throw Error(codes::kInternal, "the secret can't be decrypted", "it isn't Base64");
    return Aes(key, *bytes, Direction::Decrypt, Padding::Pkcs7);
}

// Adds no padding: plain must fill whole blocks of 16 bytes, or this throws. Likewise,
// AesDecryptBlocks leaves any padding in its result for the caller to remove.
std::string AesEncryptBlocks(std::string_view key, std::string_view plain) {
    return Aes(key, plain, Direction::Encrypt, Padding::None);
}

std::string AesDecryptBlocks(std::string_view key, std::string_view cipher) {
    return Aes(key, cipher, Direction::Decrypt, Padding::None);
}

// The padding consists of the digit that tells its length.
std::string DesEncrypt(std::string_view key, std::string_view plain) {
    // From 1 to 8 and never 0, so that there is always a digit for DesDecrypt to read: 5 bytes get
    // "333", and 8 bytes get a whole block of eights.
    const std::size_t padding = kDesBlock - plain.size() % kDesBlock;
    return Hex(Des(key, std::string(plain).append(padding, static_cast<char>('0' + padding)), Direction::Encrypt));
}

std::string DesDecrypt(std::string_view key, std::string_view cipher) {
    static constexpr std::string_view kDigits = "0123456789abcdef";
    const auto refuse = [] { throw Error(codes::kInvalidParams, "the link can't be decrypted"); };
    // Takes lower-case hex only, as Hex writes it, and at least one block of 16 digits. So the
    // decrypted text is never empty when its last character is read below.
    if (cipher.find_first_not_of(kDigits) != cipher.npos || cipher.size() < 2 * kDesBlock) refuse();
    std::string blocks;
    // The division rounds down to whole blocks: 40 digits give 16 bytes, and the last 8 digits are
    // left out.
    for (std::size_t at = 0; at < cipher.size() / (2 * kDesBlock) * kDesBlock; ++at)
        blocks += static_cast<char>(kDigits.find(cipher[2 * at]) << 4 | kDigits.find(cipher[2 * at + 1]));
    std::string plain = Des(key, blocks, Direction::Decrypt);
    // The last character tells how many to cut off. The range from 1 to 8 also keeps the new size
    // from falling below zero, as there are at least 8 bytes.
    const int padding = plain.back() - '0';
    if (padding < 1 || padding > static_cast<int>(kDesBlock)) refuse();
    plain.resize(plain.size() - static_cast<std::size_t>(padding));
    return plain;
}

std::string Base64(std::string_view bytes) {
    RequireShort(bytes.size());
    // Each three bytes, or what is left of them, become four characters: 4 bytes need 8 and the
    // zero. The returned length leaves the zero out, so the resize drops it.
    std::string text((bytes.size() + 2) / 3 * 4 + 1, '\0');  // OpenSSL ends it with a zero
    text.resize(static_cast<std::size_t>(EVP_EncodeBlock(Bytes(text), Bytes(bytes), static_cast<int>(bytes.size()))));
    return text;
}

std::string FromBase64(std::string_view text) {
    auto bytes = DecodeBase64(text);
    if (!bytes) throw Error(codes::kInvalidParams, "the text isn't Base64");
    return std::move(*bytes);
}

std::string RandomBytes(std::size_t count) {
    RequireShort(count);
    std::string bytes(count, '\0');
    // Success is exactly 1. A failure may be 0 or -1, so testing for zero alone would miss one.
    if (RAND_bytes(Bytes(bytes), static_cast<int>(count)) != 1)
        throw Error(codes::kInternal, "the system gives no random numbers");
    return bytes;
}

std::string RandomHex(std::size_t bytes) { return Hex(RandomBytes(bytes)); }

// Gives an id from 1 to 2^52 - 1, which a double, and so a number in JavaScript, holds exactly.
// The mask keeps the low 52 bits, which leaves all values equally likely, and a zero is drawn
// again.
std::int64_t RandomId() {
    constexpr std::uint64_t kLast = (std::uint64_t{1} << 52) - 1;
    std::uint64_t id = 0;
    while (id == 0) {
        std::memcpy(&id, RandomBytes(sizeof id).data(), sizeof id);
        id &= kLast;
    }
    return static_cast<std::int64_t>(id);
}

// With 62 letters the limit is 4 * 62 = 248. The bytes 248 to 255 would fall on the first eight
// letters once more, so they are dropped, and the outer loop draws as many new bytes as are still
// lacking.
std::string GetRandomString(std::size_t length) {
    static constexpr std::string_view kLetters = "0123456789abcdefghijklmnopqrstuvwxyzABCDEFGHIJKLMNOPQRSTUVWXYZ";
    // Bytes from this value up are rejected: they would cause modulo bias.
    static constexpr unsigned kUnbiasedLimit = 256 / kLetters.size() * kLetters.size();
    std::string text;
    text.reserve(length);
    while (text.size() < length)
        for (const unsigned char byte : RandomBytes(length - text.size()))
            if (byte < kUnbiasedLimit) text += kLetters[byte % kLetters.size()];
    return text;
}

// Capitals fold onto small letters, so a given letter comes up twice as often as a given digit.
std::string GetRandomStringLower(std::size_t length) { return Lower(GetRandomString(length)); }

std::string UUID() {
    std::string bytes = RandomBytes(16);
    bytes[6] = static_cast<char>((bytes[6] & 0x0f) | 0x40);  // version 4
    bytes[8] = static_cast<char>((bytes[8] & 0x3f) | 0x80);  // variant 1
    std::string text = Hex(bytes);
    // Each place counts the dashes already put in, so the order must stay ascending. The groups
    // have 8, 4, 4, 4 and 12 digits.
    for (const std::size_t place : {8, 13, 18, 23}) text.insert(place, 1, '-');
    return text;
}

// Also answers false if the key has the wrong length or OpenSSL fails, so false doesn't prove that
// the signature was wrong. Ed25519 does its own hashing, which is why no digest is named.
bool IsEd25519Signature(std::string_view public_key, std::string_view message, std::string_view signature) {
    const std::unique_ptr<EVP_PKEY, decltype(&EVP_PKEY_free)> key(
        EVP_PKEY_new_raw_public_key(EVP_PKEY_ED25519, nullptr, Bytes(public_key), public_key.size()), EVP_PKEY_free);
    const std::unique_ptr<EVP_MD_CTX, decltype(&EVP_MD_CTX_free)> context(EVP_MD_CTX_new(), EVP_MD_CTX_free);
    return key && context && EVP_DigestVerifyInit(context.get(), nullptr, nullptr, nullptr, key.get()) == 1 &&
           EVP_DigestVerify(context.get(), Bytes(signature), signature.size(), Bytes(message), message.size()) == 1;
}

// CRYPTO_memcmp takes the same time wherever the first difference is, so the time doesn't tell how
// much of a guess was right. Different lengths are answered at once, without a comparison.
bool SameSecret(std::string_view left, std::string_view right) {
    return left.size() == right.size() && CRYPTO_memcmp(left.data(), right.data(), left.size()) == 0;
}

}  // namespace base
