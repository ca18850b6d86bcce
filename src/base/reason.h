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
    std::string code;                           // of a node's failure; "": nodes have no reason
    std::string setting;                        // the key of the setting to look at
    std::map<std::string, std::string> values;  // for the placeholders in the advice
    std::string detail;                         // the original message of a script, a database or a peer
    std::string page;                           // the key of the text that pages show; "": they show the message

    Reason At(std::string_view key) &&;
    Reason With(std::string name, std::string_view value) &&;  // a long value is cut
    Reason Quoting(std::string_view words) &&;
    template <std::size_t N>
    Reason OnPages(const char (&key)[N]) && {
        page = key;
        return std::move(*this);
    }

    bool empty() const { return code.empty(); }  // lets a record leave it out of its JSON

    static constexpr std::string_view kJsonOptional[] = {"setting", "values", "detail"};
};
BOOST_DESCRIBE_STRUCT(Reason, (), (code, setting, values, detail))

// The reason of a node's failure begins here, with a literal: tests/api/reasons.test.mjs collects the codes from the
// sources.
template <std::size_t N>
Reason Because(const char (&code)[N]) {
    return {.code = code};
}

// The reason of a refused request. Pages show the text with this key, in the reader's language, and `values` fill it.
// web/scripts/check-texts.mjs collects the keys.
template <std::size_t N>
Reason OnPages(const char (&key)[N]) {
    return {.page = key};
}

// An Error that knows its reason.
class Failure : public Error {
public:
    Failure(std::string_view code, std::string message, Reason reason, std::string cause = {})
        : Error(code, std::move(message), std::move(cause)), reason_(std::move(reason)) {}

    const Reason& Why() const { return reason_; }

private:
    Reason reason_;
};

[[noreturn]] void ThrowInvalid(std::string message, Reason reason);
[[noreturn]] void ThrowInternal(std::string message, Reason reason);

// Why a node failed: `otherwise` unless it is a Failure with such a reason.
Reason ReasonOf(const std::exception& error, Reason otherwise = {});
// Also what only pages show, for who throws the error anew.
Reason WholeReasonOf(const std::exception& error);

}  // namespace base
