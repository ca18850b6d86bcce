#include "accounts/passwords.h"

#include <fmt/format.h>

#include <charconv>
#include <optional>

#include "base/crypto/crypto.h"
#include "base/crypto/scrypt.h"
#include "base/error.h"

namespace accounts {
namespace {

constexpr std::string_view kScheme = "scrypt$";
constexpr int kLogCost = 14;  // the first start waits for one digest; raising it rehashes the others at sign-in
constexpr int kMaxWorking = 2;
constexpr int kMaxWaiting = 64;  // in each queue; each call holds a thread of the HTTP server

struct Parameters {
    int logCost = 0;
    std::string_view salt;
};

std::optional<Parameters> ParametersOf(std::string_view digest) {
    if (!digest.starts_with(kScheme)) return std::nullopt;
    digest.remove_prefix(kScheme.size());
    const std::size_t first = digest.find('$');
    const std::size_t last = digest.rfind('$');
    if (first == last) return std::nullopt;
    Parameters parameters{.salt = digest.substr(first + 1, last - first - 1)};
    if (std::from_chars(digest.data(), digest.data() + first, parameters.logCost).ec != std::errc())
        return std::nullopt;
    return parameters;
}

}  // namespace

std::string Passwords::Hash(std::string_view password, Queue queue) {
    return Derive(password, base::RandomHex(16), kLogCost, queue);
}

bool Passwords::Verify(std::string_view password, std::string_view digest, Queue queue) {
    if (const auto stored = ParametersOf(digest))
        return base::SameSecret(Derive(password, stored->salt, stored->logCost, queue), digest);
    Hash(password, queue);  // hash anyway, or the response time would reveal which accounts exist
    return base::SameSecret(base::MD5(flag_.salt + std::string(password)), digest);
}

bool Passwords::IsOutdated(std::string_view digest) {
    const auto stored = ParametersOf(digest);
    return !stored || stored->logCost < kLogCost;
}

std::string Passwords::Derive(std::string_view password, std::string_view salt, int log_cost, Queue queue) {
    WaitForTurn(queue);
    struct Turn {
        Passwords& passwords;
        ~Turn() { passwords.EndTurn(); }
    } turn{*this};
    const std::string key = base::Scrypt(flag_.salt + std::string(password), salt, log_cost);
    return fmt::format("{}{}${}${}", kScheme, log_cost, salt, base::Base64(key));
}

void Passwords::WaitForTurn(Queue queue) {
    const bool is_known = queue == Queue::Known;
    Waiting& waiting = is_known ? known_ : strangers_;
    std::unique_lock lock(mutex_);
    if (waiting.count >= kMaxWaiting) throw base::Error(base::codes::kTooManyRequest);
    ++waiting.count;
    waiting.next.wait(lock, [&] { return working_ < kMaxWorking && (is_known || known_.count == 0); });
    --waiting.count;
    ++working_;
    WakeNext();
}

void Passwords::EndTurn() {
    const std::lock_guard lock(mutex_);
    --working_;
    WakeNext();
}

void Passwords::WakeNext() {
    if (working_ < kMaxWorking) (known_.count > 0 ? known_ : strangers_).next.notify_one();
}

}  // namespace accounts
