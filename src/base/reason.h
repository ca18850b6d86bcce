#pragma once

#include <boost/describe/class.hpp>

#include <cstddef>
#include <exception>
#include <map>
#include <string>
#include <string_view>

#include "base/error.h"

namespace base {

// Why something failed, in a form that a program can turn into advice in any language. It travels beside the message,
// which may then be reworded freely.
struct Reason {
    std::string code;                           // "": there is no reason
    std::string setting;                        // the key of the setting to look at
    std::map<std::string, std::string> values;  // for the placeholders in the advice
    std::string detail;                         // the original message of a script, a database or a peer

    Reason At(std::string_view key) &&;
    Reason With(std::string name, std::string_view value) &&;  // a long value is cut
    Reason Quoting(std::string_view words) &&;

    bool empty() const { return code.empty(); }  // lets a record leave it out of its JSON

    static constexpr std::string_view kJsonOptional[] = {"setting", "values", "detail"};
};
BOOST_DESCRIBE_STRUCT(Reason, (), (code, setting, values, detail))

// Every reason begins here, with a literal: tests/api/reasons.test.mjs collects the codes from the sources.
template <std::size_t N>
Reason Because(const char (&code)[N]) {
    return {.code = code};
}

// An Error that knows its reason.
class Failure : public Error {
public:
    Failure(std::string_view code, std::string message, Reason reason)
        : Error(code, std::move(message)), reason_(std::move(reason)) {}

    const Reason& Why() const { return reason_; }

private:
    Reason reason_;
};

[[noreturn]] void ThrowInvalid(std::string message, Reason reason);
[[noreturn]] void ThrowInternal(std::string message, Reason reason);

// `otherwise` unless it is a Failure with a reason.
Reason ReasonOf(const std::exception& error, Reason otherwise = {});

}  // namespace base
