#pragma once

#include <algorithm>
#include <chrono>
#include <functional>
#include <optional>
#include <span>
#include <stop_token>
#include <string>
#include <string_view>

#include "base/error.h"
#include "base/json/json.h"
#include "base/reason.h"
#include "base/time.h"
#include "http/client/client.h"

namespace chat {

// The platform has answered, but hasn't done what it was asked.
class Refusal : public base::Error {
public:
    // `code` and `reason` as the platform gives them. `is_busy`: the code says that the platform can't do it now.
    Refusal(int status, std::string reason, std::string code = {}, bool is_busy = false, json::Object answer = {},
            std::chrono::seconds pause = {})
        : base::Error(base::codes::kInternal, TextOf(status, reason, code)),
          status_(status),
          is_busy_(is_busy || status == 429 || status >= 500),
          code_(std::move(code)),
          reason_(std::move(reason)),
          answer_(std::move(answer)),
          pause_(pause) {}

    int Status() const { return status_; }  // of HTTP; most platforms refuse with 200
    const std::string& PlatformCode() const { return code_; }
    const std::string& Reason() const { return reason_; }
    const json::Object& Answer() const { return answer_; }
    // Whether the platform is overloaded, broken or asked too often, which passes.
    bool IsBusy() const { return is_busy_; }
    // How long it wants to be left alone; 0 when it doesn't say.
    std::chrono::seconds Pause() const { return pause_; }

private:
    static std::string TextOf(int status, const std::string& reason, const std::string& code) {
        if (status < 300) return code.empty() ? reason : code + " " + reason;
        return reason.empty() ? "the platform answers with status " + std::to_string(status) : reason;
    }

    int status_;
    bool is_busy_;
    std::string code_;
    std::string reason_;
    json::Object answer_;
    std::chrono::seconds pause_;
};

// A platform has begun to say that it takes a message, and its answer didn't come whole. People have probably got it,
// so it goes out once more at most, after `kPause`, and counts as delivered then, whatever is said.
class Unconfirmed final : public base::Failure {
public:
    explicit Unconfirmed(const base::Error& error);

    static constexpr std::chrono::minutes kPause{1};
};
inline bool IsUnconfirmed(const std::exception& error) { return dynamic_cast<const Unconfirmed*>(&error); }
// When such a message goes out again; {} after any other failure.
base::Time RepeatTimeAfter(const std::exception& error);
void SendAgain(const std::function<void()>& send);

// Whether the platform would refuse the same again. After any other failure it may take it later: when it can be
// reached again, has recovered, or knows the credential, which somebody may mend.
bool IsFinal(const base::Error& error);
// Whether the platform has got a message and not said what becomes of it: people may read it.
bool MayHaveArrived(const base::Error& error);
// How long a node leaves a platform alone that can't take its message now, and couldn't for this long. Nothing for a
// failure that doesn't pass, or when that would take more than two minutes in all. Always a minute for what is
// Unconfirmed.
std::optional<std::chrono::milliseconds> PauseAfter(const base::Error& error, std::chrono::milliseconds age);

// How a platform's answers say how it went. A code of 0, or none, means success.
struct Verdict {
    std::string_view code;  // the members that hold the code and what it means
    std::string_view reason;
    std::string_view detail{};  // a member that tells failures with the same code apart, "88/90018"
    std::string_view pause{};   // the pointer to the seconds for which it wants to be left alone, if no header says it
    // The codes by which it says that it is overloaded, broken or asked too often. Statuses of HTTP say so everywhere.
    std::span<const std::string_view> busy{};

    bool IsBusy(std::string_view with) const { return std::ranges::find(busy, with) != busy.end(); }
};

// Sends a request to a platform and returns its answer. Throws Refusal, or another Error when no answer comes in time.
// Neither holds the address, in which most platforms want a secret. After a broken connection, and while the platform
// is busy, it is asked up to three times. A message to people may also be Unconfirmed.
json::Object Ask(http::Client& client, const http::Outgoing& request, const Verdict& verdict, bool is_message = false);

// Posts a message as JSON, once, and waits 10 s for the answer. It may also be Unconfirmed.
json::Object Post(http::Client& client, const std::string& url, const json::Object& body, const Verdict& verdict,
                  std::stop_token stop);

}  // namespace chat
