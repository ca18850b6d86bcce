#pragma once

#include <cstdint>
#include <exception>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/changed.h"
#include "base/json/json.h"
#include "base/reason.h"
#include "http/message.h"
#include "http/server.h"

namespace api {

// What a handler returns. It travels as {"response": value}; without a value the body stays empty.
struct Result {
    std::optional<json::Value> value;
};

inline Result Ok() { return {json::Object()}; }
template <class T>
Result Ok(const T& value) {
    return {json::ToValue(value)};
}
inline Result Empty() { return {}; }

// A page of a list, with the number of all entries.
template <class T>
Result List(std::int64_t total, const std::vector<T>& list) {
    return {json::Object{{"total", total}, {"list", json::ToValue(list)}}};
}

// Runs `work` for a route whose failures all have one code, but for a save that would undo somebody else's, or whose
// object is gone, of which the code alone tells. Passes the error's message on to the caller.
template <class Work>
auto WithErrorMessage(const Work& work) {
    try {
        return work();
    } catch (const base::Error& error) {
        const bool is_gone = error.Code() == base::codes::kNotExist && error.what() == error.Code();
        if (is_gone || error.Code() == base::kChanged) throw;
        throw base::Failure(base::codes::kInternal, error.what(), base::WholeReasonOf(error), error.Cause());
    }
}

// The bodies of the envelope. Both travel with status 200: clients look for "error" inside "response".
std::string SuccessBody(const json::Value& value);
std::string ErrorBody(std::string_view code, std::string_view message, const base::Reason& reason = {});

http::Response Redirect(const std::string& address);

inline constexpr std::string_view kNotEnabled = "requestError.workflowNotEnabled";

// With which status a route answers a failure. Whoever only delivers something looks at nothing else.
enum class FailureStatus : std::uint8_t {
    Always200,  // callers look for "error" inside "response"
    Truthful,   // many senders take 200 for a delivery, and give up at a status below 500
    Repeated,   // the sender repeats whatever has another status than 200, so only what may succeed then has 503
};

// Sends the response to one request. A handler whose answer comes later, in pieces or outside the envelope takes a
// Reply as an argument, returns nothing and keeps a copy for as long as it needs. Only the first answer counts; when
// the last copy is destroyed without one, the caller gets "internalError".
class Reply {
public:
    // `route` names the request in the log: paths themselves may hold tokens. With `log`, every answer leaves a line.
    Reply(http::Answer answer, http::Headers headers, std::string route, bool log,
          FailureStatus failures = FailureStatus::Always200);

    // Adds a header to the response, replacing one of the same name.
    void SetHeader(std::string name, std::string value) const;

    void Send(const Result& result) const;
    // Callers learn code and message of a base::Error, and "internalError" for everything else. `status`: where the
    // route's rule doesn't know better.
    void Fail(std::exception_ptr error, std::optional<int> status = {}) const;
    void SendRaw(http::Response response) const;
    std::unique_ptr<http::Stream> Begin(http::Response head) const;
    // Whether the caller has hung up (http::Answer).
    bool HasLeft() const;

private:
    struct State;
    void Log(std::string_view status) const;
    void SendEnvelope(std::string body, int status = 200) const;
    std::shared_ptr<State> state_;
};

}  // namespace api
