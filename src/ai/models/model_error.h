#pragma once

#include <optional>
#include <string>
#include <utility>

#include "ai/models/message.h"
#include "base/reason.h"

namespace ai {

// Why a language model gave no whole answer.
class ModelError : public base::Failure {
public:
    enum class Kind {
        Canceled,    // by the caller's stop or deadline
        Connection,  // no answer, or one that broke off or went silent: another attempt may help
        Refused,     // the provider answered with an error
        TimedOut,    // no word in time: it may be at work on the answer, and another attempt is paid, too
        Silent,      // it answered again and again without a word
    };

    ModelError(Kind kind, std::string message, base::Reason reason, int status = 0)
        : Failure(base::codes::kInternal, std::move(message), std::move(reason)), kind_(kind), status_(status) {}

    Kind GetKind() const { return kind_; }
    // Whether the same request may work a moment later.
    bool MayPass() const;
    // Refused because the model can't read so much at once.
    bool IsTooLong() const { return Why().code == "model_window"; }
    int Status() const { return status_; }  // the HTTP status of a refusal, 0 when it came without one

    std::optional<StreamUsage> usage;    // what the provider has counted until then
    std::chrono::seconds retryAfter{0};  // how long it wants to be left alone; 0: it doesn't say

private:
    Kind kind_;
    int status_;
};

}  // namespace ai
