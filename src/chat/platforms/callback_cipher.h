#pragma once

#include <string>
#include <string_view>

#include "base/error.h"

namespace chat {

// A callback that can't be read or isn't from its platform, with the number that the platform gives to the fault.
class CryptError : public base::Error {
public:
    CryptError(int number, std::string message)
        : base::Error(base::codes::kInvalidParams, std::move(message)), number_(number) {}

    int ErrCode() const { return number_; }

private:
    int number_;
};

// What stands beside an encrypted text, in the address of a callback.
struct CallbackSignature {
    std::string signature;
    std::string timestamp;
    std::string nonce;
};

// The scheme in which WeCom and WeChat's official accounts sign and encrypt what they send to this server. The two
// differ in whom a message names as its receiver, and in the numbers of their errors. All throw CryptError.
class CallbackCipher {
public:
    // A text that came with a signature: the echo of an address's check.
    std::string VerifyUrl(const CallbackSignature& with, std::string_view echo) const;
    // The message of a callback's body.
    std::string Decrypt(const CallbackSignature& with, std::string_view body) const;
    // The body of an answer.
    std::string Encrypt(std::string_view message, std::string timestamp = {}, std::string nonce = {}) const;

    std::string Signature(std::string_view timestamp, std::string_view nonce, std::string_view text) const;

protected:
    struct ErrCodes {
        int signature;
        int envelope;
        int cipher;
        int base64;
        int frame;
        int receiver;  // 0: whoever the message is for
        bool wholeBlocks;
    };
    // Throws CryptError for a key that isn't Base64.
    CallbackCipher(const ErrCodes& codes, std::string token, std::string_view encoding_aes_key, std::string receiver);

private:
    std::string DecryptContent(std::string_view text) const;
    std::string_view Unpad(std::string_view plain) const;

    const ErrCodes codes_;
    const std::string token_;
    const std::string key_;
    const std::string receiver_;
};

// That of a company's app at WeCom.
class WXBizMsgCrypt final : public CallbackCipher {
public:
    // With a `corp_id`, messages for other companies are refused.
    WXBizMsgCrypt(std::string token, std::string_view encoding_aes_key, std::string corp_id)
        : CallbackCipher({.signature = -40001,
                          .envelope = -40002,
                          .cipher = -40007,
                          .base64 = -40010,
                          .frame = -40008,
                          .receiver = -40005,
                          .wholeBlocks = true},
                         std::move(token), encoding_aes_key, std::move(corp_id)) {}
};

// That of an official account at WeChat.
class Encryptor final : public CallbackCipher {
public:
    Encryptor(std::string app_id, std::string token, std::string_view encoding_aes_key)
        : CallbackCipher({.signature = -40003,
                          .envelope = -40007,
                          .cipher = -40007,
                          .base64 = -40010,
                          .frame = -41003,
                          .receiver = 0,
                          .wholeBlocks = false},
                         std::move(token), encoding_aes_key, std::move(app_id)) {}
};

}  // namespace chat
