#include "http/bodies/body_budget.h"

#include <utility>

namespace http {

namespace {

constexpr std::size_t kCostPerByte = 4;    // the body, its parsed strings, and the copies that a run keeps
constexpr std::size_t kCostPerValue = 48;  // a parsed JSON value, and its place on the parser's stack
constexpr std::size_t kFreeCost = 512 << 10;

}  // namespace

BodyBudget::Share::Share(Share&& other) noexcept
    : budget_(other.budget_),
      taken_(std::exchange(other.taken_, 0)),
      scanned_(other.scanned_),
      values_(other.values_),
      in_string_(other.in_string_),
      bytes_only_(other.bytes_only_) {}

BodyBudget::Share::Outcome BodyBudget::Share::Cover(std::string_view body, bool is_whole) {
    if (body.size() * (kCostPerByte + kCostPerValue) <= kFreeCost) return Outcome::Granted;
    if (!bytes_only_) CountValues(body);
    const std::size_t parsed = bytes_only_ ? body.size() : body.size() * kCostPerByte + values_ * kCostPerValue;
    if (parsed <= kFreeCost) return Outcome::Granted;
    if (parsed > budget_.total_) return Outcome::ExceedsBudget;

    const std::size_t cost = is_whole ? parsed : body.size();
    const std::size_t more = cost - taken_;
    std::size_t used = budget_.used_;
    do {
        if (used + more > budget_.total_) return Outcome::BudgetInUse;
    } while (!budget_.used_.compare_exchange_weak(used, used + more));
    taken_ = cost;
    return Outcome::Granted;
}

void BodyBudget::Share::Release() {
    if (taken_ > 0) budget_.used_ -= std::exchange(taken_, 0);
}

// Whatever the Content-Type says, since handlers parse a body without asking for it.
void BodyBudget::Share::CountValues(std::string_view body) {
    const char* const bytes = body.data();
    for (const std::size_t size = body.size(); scanned_ < size; ++scanned_) {
        const char c = bytes[scanned_];
        if (c == '"') in_string_ = !in_string_;
        else if (in_string_) scanned_ += c == '\\';
        else values_ += c == ',' || c == ':' || c == '[' || c == '{';
    }
}

}  // namespace http
