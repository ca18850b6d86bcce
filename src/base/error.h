#pragma once

#include <stdexcept>
#include <string>
#include <string_view>

namespace base {

// The codes that callers, people's browsers among them, tell failures apart by.
namespace codes {
inline constexpr std::string_view kInvalidParams = "requestError.invalidParams";
inline constexpr std::string_view kIllegalParams = "requestError.illegalParams";
inline constexpr std::string_view kNotExist = "requestError.notExist";
inline constexpr std::string_view kNotReady = "requestError.notReady";
inline constexpr std::string_view kTooManyRequest = "requestError.tooManyRequest";
inline constexpr std::string_view kPermissionDenied = "permissionDenied";
inline constexpr std::string_view kLoginVerification = "loginVerificationError";
inline constexpr std::string_view kInternal = "internalError";
}  // namespace codes

// The one exception type that operations throw. The message is for people; the cause is for the log alone.
class Error : public std::runtime_error {
public:
    Error(std::string_view code, std::string message, std::string cause = {})
        : std::runtime_error(std::move(message)), code_(code), cause_(std::move(cause)) {}

    // For errors whose code needs no further message.
    explicit Error(std::string_view code) : Error(code, std::string(code)) {}

    const std::string& Code() const { return code_; }
    const std::string& Cause() const { return cause_; }

private:
    std::string code_;
    std::string cause_;
};

// Rejects an invalid request; the message tells the user why.
[[noreturn]] inline void ThrowInvalid(std::string message) { throw Error(codes::kInvalidParams, std::move(message)); }
[[noreturn]] inline void ThrowInternal(std::string message) { throw Error(codes::kInternal, std::move(message)); }

}  // namespace base
