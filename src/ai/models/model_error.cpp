#include "ai/models/model_error.h"

#include <algorithm>
#include <string_view>

#include "base/text/values.h"

namespace ai {
namespace {

// A provider may report a failure within an answer, which then has no status.
constexpr std::string_view kPassingWords[] = {"timeout",    "timed out",  "temporary failure", "rate limit",
                                              "rate_limit", "overloaded", "server_error",      "internal server error"};

}  // namespace

bool ModelError::MayPass() const {
    if (kind_ != Kind::Refused) return kind_ == Kind::Connection;
    if (status_ != 0) return status_ == 408 || status_ == 409 || status_ == 429 || status_ >= 500;
    const std::string text = base::Lower(what());
    return std::ranges::any_of(kPassingWords, [&](std::string_view words) { return text.find(words) != text.npos; });
}

}  // namespace ai
