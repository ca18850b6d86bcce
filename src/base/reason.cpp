/*
 * Fills in a Reason by calls chained on a temporary, each of which moves it on, throws it inside a
 * Failure, and gets it back from a caught exception.
 */
#include "base/reason.h"

namespace base {

Reason Reason::At(std::string_view key) && {
    setting = key;
    return std::move(*this);
}

Reason Reason::With(std::string name, std::string_view value) && {
    constexpr std::size_t kMaxBytes = 1000;
    // The limit counts bytes; a shorter value stays whole, and a second value with the same name
    // replaces the first.
    values[std::move(name)] = value.substr(0, kMaxBytes);
    return std::move(*this);
}

Reason Reason::Quoting(std::string_view words) && {
    detail = words;
    return std::move(*this);
}

void ThrowInvalid(std::string message, Reason reason) {
    throw Failure(codes::kInvalidParams, std::move(message), std::move(reason));
}

void ThrowInternal(std::string message, Reason reason) {
    throw Failure(codes::kInternal, std::move(message), std::move(reason));
}

Reason ReasonOf(const std::exception& error, Reason otherwise) {
    const auto* failure = dynamic_cast<const Failure*>(&error);
    // A reason with only a page key has no code, so it counts as empty here.
    if (failure && !failure->Why().empty()) return failure->Why();
    return otherwise;
}

Reason WholeReasonOf(const std::exception& error) {
    const auto* failure = dynamic_cast<const Failure*>(&error);
    return failure ? failure->Why() : Reason();
}

}  // namespace base
