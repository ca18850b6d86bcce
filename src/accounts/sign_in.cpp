#include "accounts/sign_in.h"

#include <array>

#include "base/network/addresses.h"
#include "base/reason.h"

namespace accounts {
namespace {

// Refuses once more than `max` failures were counted. Trying again while refused restarts the penalty.
struct Lockout {
    std::string_view key;
    std::int64_t window;  // seconds, as is the penalty
    double max;
    std::int64_t penalty;
    std::string text;
    base::Reason reason;
};
const Lockout kShort = {"login_check_lv1#",
                        600,
                        9,
                        3'600,
                        "too many failures, please try again after an hour",
                        base::OnPages("error.locked_hour")};
const Lockout kLong = {"login_check_lv2#",
                       86'400,
                       99,
                       2'592'000,
                       "too many failures, please try again after 30 days",
                       base::OnPages("error.locked_month")};

std::string KeyOf(const Lockout& lockout, const std::string& network) { return std::string(lockout.key) + network; }

void RefuseAbove(const Lockout& lockout, double failures, state::Cache& cache, const std::string& network) {
    if (failures <= lockout.max) return;
    cache.SetExpiry(KeyOf(lockout, network), lockout.penalty);
    base::ThrowInvalid(lockout.text, lockout.reason);
}

}  // namespace

User SignIn::CheckPassword(std::string_view name, std::string_view password, const std::string& client) {
    const std::string network = base::NetworkOf(client);
    const auto long_failures = cache_.GetCacheValueFloat64(KeyOf(kLong, network));
    const auto short_failures = cache_.GetCacheValueFloat64(KeyOf(kShort, network));
    if (long_failures && short_failures) {
        RefuseAbove(kLong, *long_failures, cache_, network);
        RefuseAbove(kShort, *short_failures, cache_, network);
    }

    if (auto user = users_.Authenticate(name, password, network)) return *std::move(user);

    const std::array counters = {state::Cache::Counter{KeyOf(kShort, network), kShort.window},
                                 state::Cache::Counter{KeyOf(kLong, network), kLong.window}};
    const auto counted = cache_.CountTogether(counters);
    // Others may have failed at the same moment: the failures before this one decide.
    RefuseAbove(kLong, static_cast<double>(counted[1] - 1), cache_, network);
    RefuseAbove(kShort, static_cast<double>(counted[0] - 1), cache_, network);
    base::ThrowInvalid("invalid user or password not right", base::OnPages("error.sign_in"));
}

}  // namespace accounts
