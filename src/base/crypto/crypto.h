#pragma once

#include <cstddef>
#include <cstdint>
#include <string>
#include <string_view>

namespace base {

// Digests, as lower-case hexadecimal text.
std::string MD5(std::string_view text);
std::string Sha1(std::string_view text);
std::string Sha256(std::string_view text);
std::string HmacSha256Hex(std::string_view message, std::string_view key);
// The same digest as 32 bytes.
std::string HmacSha256(std::string_view message, std::string_view key);

// The stored-secret cipher: AES-CBC with the key's first 16 bytes as vector, PKCS #7 padding, Base64 text. The key has
// 16, 24 or 32 bytes. Both throw Error on bad input; a wrong key of a valid length may go unnoticed.
std::string AesEncrypt(std::string_view key, std::string_view plain);
std::string AesDecrypt(std::string_view key, std::string_view cipher);
// The same without Base64 and padding: the text must fill whole blocks of 16 bytes.
std::string AesEncryptBlocks(std::string_view key, std::string_view plain);
std::string AesDecryptBlocks(std::string_view key, std::string_view cipher);

// The cipher of links that people get by mail: single DES, each block on its own, as lower-case hexadecimal text. The
// key has 8 bytes. Whoever tries all keys can find it, so it is for nothing else. Decrypting throws Error on bad input,
// and ignores digits after the last whole block.
std::string DesEncrypt(std::string_view key, std::string_view plain);
std::string DesDecrypt(std::string_view key, std::string_view cipher);

std::string Base64(std::string_view bytes);
// Throws Error on anything that is not standard Base64.
std::string FromBase64(std::string_view text);

// All random values come from the system's secure generator and are fit for secrets. They throw Error when it fails.
std::string RandomBytes(std::size_t count);
std::string RandomHex(std::size_t bytes);
std::string GetRandomString(std::size_t length);       // 0-9 a-z A-Z
std::string GetRandomStringLower(std::size_t length);  // the same, lowered
std::string UUID();
// For rows whose ids outsiders keep: a restored database never gives one again. Browsers hold it exactly.
std::int64_t RandomId();

// Whether the holder of the key has signed the message. The key has 32 bytes.
bool IsEd25519Signature(std::string_view public_key, std::string_view message, std::string_view signature);

// Compares in constant time.
bool SameSecret(std::string_view left, std::string_view right);

}  // namespace base
