/*
 * Decrypts and encrypts a platform's callbacks, with their signatures. Decrypt takes the Encrypt
 * element from the XML and hands it to VerifyUrl, which compares the signature before
 * DecryptContent undoes Base64, AES and the padding and cuts the message out of its frame. Encrypt
 * builds the same frame, signs it and puts the XML around it. What fails in decrypting comes out
 * as a CryptError with the code that ErrCodes has for that step.
 */
#include "chat/platforms/callback_cipher.h"

#include <fmt/format.h>

#include <algorithm>
#include <array>

#include "base/crypto/crypto.h"
#include "base/time.h"
#include "chat/platforms/flat_xml.h"

namespace chat {
namespace {

constexpr std::size_t kAesBlock = 16;
// Twice AES's own block, so Encrypt ends each message with 1 to 32 bytes of padding.
constexpr std::size_t kPaddedBlock = 32;
constexpr std::size_t kRandom = 16;         // bytes in front of each message
constexpr std::size_t kHead = kRandom + 4;  // with the message's length

// Platforms show their keys without Base64's padding, and with any bits in the last character.
std::string KeyFrom(std::string_view text, int fault) {
    while (text.ends_with('=')) text.remove_suffix(1);
    // 43 characters hold 32 whole bytes (43 * 6 / 8). An 'A' makes them 44, which decode to 33
    // bytes, and the last is cut off.
    const std::size_t size = text.size() * 6 / 8;
    std::string whole(text);
    whole.append((4 - whole.size() % 4) % 4, 'A');
    try {
        return base::FromBase64(whole).substr(0, size);
    } catch (const base::Error& error) {
        throw CryptError(fault, error.what());
    }
}

std::string LengthOf(std::string_view message) {
    std::string length;
    // The highest byte comes first: 300 becomes 0, 0, 1, 44.
    for (const int shift : {24, 16, 8, 0}) length += static_cast<char>(message.size() >> shift);
    return length;
}

std::string CData(std::string_view name, std::string_view text) {
    return fmt::format("<{0}><![CDATA[{1}]]></{0}>", name, text);
}

}  // namespace

CallbackCipher::CallbackCipher(const ErrCodes& codes, std::string token, std::string_view encoding_aes_key,
                               std::string receiver)
    : codes_(codes),
      token_(std::move(token)),
      key_(KeyFrom(encoding_aes_key, codes.base64)),
      receiver_(std::move(receiver)) {}

// Both sides sort the parts by their bytes, so they join them alike.
std::string CallbackCipher::Signature(std::string_view timestamp, std::string_view nonce, std::string_view text) const {
    std::array<std::string_view, 4> parts{token_, timestamp, nonce, text};
    std::ranges::sort(parts);
    std::string all;
    for (const std::string_view part : parts) all += part;
    return base::Sha1(all);
}

std::string CallbackCipher::VerifyUrl(const CallbackSignature& with, std::string_view echo) const {
    // Comes first, so nothing with a wrong signature reaches the cipher. Decrypt relies on this
    // check too.
    if (!base::SameSecret(Signature(with.timestamp, with.nonce, echo), with.signature))
        throw CryptError(codes_.signature, "signature not equal");
    return DecryptContent(echo);
}

std::string CallbackCipher::Decrypt(const CallbackSignature& with, std::string_view body) const {
    XmlFields envelope;
    try {
        envelope = ReadXml(body);
    } catch (const base::Error& error) {
        throw CryptError(codes_.envelope, fmt::format("xml to msg fail: {}", error.what()));
    }
    return VerifyUrl(with, envelope["Encrypt"]);
}

std::string CallbackCipher::DecryptContent(std::string_view text) const {
    std::string bytes;
    try {
        bytes = base::FromBase64(text);
    } catch (const base::Error& error) {
        throw CryptError(codes_.base64, error.what());
    }
    if (bytes.size() < kAesBlock) throw CryptError(codes_.cipher, "encrypt_msg size is not valid");
    if (bytes.size() % kAesBlock != 0) throw CryptError(codes_.cipher, "encrypt_msg not a multiple of the block size");
    try {
        bytes = base::AesDecryptBlocks(key_, bytes);
    } catch (const base::Error& error) {
        throw CryptError(codes_.cipher, error.what());
    }
    const std::string_view plain = Unpad(bytes);
    // The frame is 16 random bytes, 4 of length, the message and the receiver.
    if (plain.size() < kHead) throw CryptError(codes_.frame, "plain is to small 1");
    std::size_t length = 0;
    for (const char byte : plain.substr(kRandom, kHead - kRandom))
        length = length << 8 | static_cast<unsigned char>(byte);
    // The subtraction can't wrap, since plain has at least kHead bytes here.
    if (plain.size() - kHead < length) throw CryptError(codes_.frame, "plain is to small 2");
    // What follows the message is the receiver. It is compared only where the platform has a code
    // for it and a receiver is set.
    if (codes_.receiver != 0 && !receiver_.empty() && plain.substr(kHead + length) != receiver_)
        throw CryptError(codes_.receiver, "receiver_id is not equil");
    return std::string(plain.substr(kHead, length));
}

// The last byte tells how many of them are padding.
std::string_view CallbackCipher::Unpad(std::string_view plain) const {
    if (codes_.wholeBlocks && plain.size() % kPaddedBlock != 0)
        throw CryptError(codes_.cipher, "pKCS7Unpadding text not a multiple of the block size");
    // An empty text counts as one byte of padding, which is more than it has, and is refused
    // below.
    const std::size_t padding = plain.empty() ? 1 : static_cast<unsigned char>(plain.back());
    if (padding > plain.size()) throw CryptError(codes_.cipher, "pKCS7Unpadding error nil or zero");
    return plain.substr(0, plain.size() - padding);
}

std::string CallbackCipher::Encrypt(std::string_view message, std::string timestamp, std::string nonce) const {
    if (timestamp.empty())
        timestamp =
            std::to_string(std::chrono::duration_cast<std::chrono::seconds>(base::Now().time_since_epoch()).count());
    if (nonce.empty()) nonce = base::GetRandomString(10);
    std::string plain = base::GetRandomString(kRandom) + LengthOf(message);
    plain.append(message).append(receiver_);
    // For "hello" and the receiver "wx1", 16 + 4 + 5 + 3 = 28 bytes get 4 more, each of value 4. A
    // length of 64 gets a whole 32, so the last byte is always padding.
    const std::size_t padding = kPaddedBlock - plain.size() % kPaddedBlock;
    plain.append(padding, static_cast<char>(padding));
    const std::string text = base::Base64(base::AesEncryptBlocks(key_, plain));
    return "<xml>" + CData("Encrypt", text) + CData("MsgSignature", Signature(timestamp, nonce, text)) +
           XmlElement("TimeStamp", timestamp) + CData("Nonce", nonce) + "</xml>";
}

}  // namespace chat
