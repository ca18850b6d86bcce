/*
 * Guards the password check with two failure counters in the cache, one for ten minutes and one
 * for a day, both kept under the same caller key. CheckPassword works out the caller, looks at the
 * stored counts, asks Users::Authenticate, and counts a failure only after that has refused.
 * RefuseAbove leaves by throwing, so that a refused try goes no further.
 */
#include "accounts/sign_in.h"

#include <fmt/format.h>

#include <array>

#include "accounts/known_networks.h"
#include "base/crypto/crypto.h"
#include "base/network/addresses.h"
#include "base/reason.h"
#include "base/text/characters.h"

namespace accounts {
namespace {

// Refuses once more than `max` failures were counted. Trying again while refused restarts the penalty.
struct Lockout {
    std::string_view key;
    std::int64_t window;  // seconds, as is the penalty
    // A double, as the cache hands out its counts. Only more than this refuses: with 9, the tenth
    // failure still gets the plain answer and the try after it is refused.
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

// Where strangers' failures count since they were last forgotten.
constexpr char kStrangers[] = "login_check_strangers";

// Some keyboards write accents as characters of their own. Older accounts may have them in their names, too.
std::string AccountFor(Users& users, std::string_view typed) {
    // The name as typed goes first, or an account stored with separate accents would not be found.
    // Otherwise "e" and U+0308 become U+00EB.
    return users.GetUser(typed) ? std::string(typed) : base::Composed(typed);
}

std::string KeyOf(const Lockout& lockout, const std::string& caller) { return std::string(lockout.key) + caller; }

void RefuseAbove(const Lockout& lockout, double failures, state::Cache& cache, const std::string& caller) {
    if (failures <= lockout.max) return;
    // Only the expiry moves. The count keeps its value.
    cache.SetExpiry(KeyOf(lockout, caller), lockout.penalty);
    base::ThrowInvalid(lockout.text, lockout.reason);
}

}  // namespace

// Taken from the stored digest, so rehashing the same password changes the mark, too.
std::string PasswordMark(const User& user) { return base::Sha1(user.password).substr(0, 16); }

std::string SignIn::CallerOf(std::string_view name, const std::string& client) {
    const std::string network = base::NetworkOf(client);
    const auto user = users_.GetUser(AccountFor(users_, name));
    if (user && HasNetwork(user->networks, network))
        return fmt::format("{}#{}#{}", network, user->id, PasswordMark(*user));
    return network + cache_.GetCacheValueString(kStrangers).value_or("");
}

// Strangers get a new suffix and so new keys. Their old counters are no longer read.
void SignIn::ForgetStrangers() { cache_.SetCacheValue(kStrangers, "#" + base::RandomHex(8)); }

User SignIn::CheckPassword(std::string_view name, std::string_view password, const std::string& client) {
    const std::string caller = CallerOf(name, client);
    const auto long_failures = cache_.GetCacheValueFloat64(KeyOf(kLong, caller));
    const auto short_failures = cache_.GetCacheValueFloat64(KeyOf(kShort, caller));
    if (long_failures && short_failures) {
        RefuseAbove(kLong, *long_failures, cache_, caller);
        RefuseAbove(kShort, *short_failures, cache_, caller);
    }

    if (auto user = users_.Authenticate(AccountFor(users_, name), password, base::NetworkOf(client)))
        return *std::move(user);

    // The order matters: counted[0] is the short counter, counted[1] the long one.
    const std::array counters = {state::Cache::Counter{KeyOf(kShort, caller), kShort.window},
                                 state::Cache::Counter{KeyOf(kLong, caller), kLong.window}};
    const auto counted = cache_.CountTogether(counters);
    // Others may have failed at the same moment: the failures before this one decide.
    RefuseAbove(kLong, static_cast<double>(counted[1] - 1), cache_, caller);
    // If this failure made it 10, 9 came before, and the answer below follows.
    RefuseAbove(kShort, static_cast<double>(counted[0] - 1), cache_, caller);
    base::ThrowInvalid("invalid user or password not right", base::OnPages("error.sign_in"));
}

}  // namespace accounts
