/*
 * Turns a handler's result or exception into the response to one request. Copies of a Reply share
 * one State, which holds the answer, the headers gathered so far and the starting time; headers
 * must therefore be set before anything is sent. Send and Fail build an envelope where one is
 * needed and end in SendRaw, while Begin opens a stream instead. Fail splits an exception into
 * what the caller may read and what only the log gets.
 */
#include "api/frame/reply.h"

#include <chrono>

#include "base/json/page_text.h"
#include "base/log/log.h"
#include "state/unavailable.h"
#include "storage/database.h"

namespace api {

namespace {

using Clock = std::chrono::steady_clock;

// The storage layer's own messages mean nothing to callers.
bool IsStoreText(std::string_view message) {
    return message == storage::kNoRow || message == storage::kDuplicateKey || message == storage::kUnavailable;
}

// Under Repeated, kNotExist gives 200, as repeating wouldn't help, while an internal error gives
// 503. Under Truthful the same two give 404 and 500.
int StatusOf(FailureStatus rule, std::string_view code, bool is_outage) {
    constexpr int kTryAgain = 503;  // nothing has begun, and later it may
    const bool is_internal = code == base::codes::kInternal;
    const bool is_too_much = code == base::codes::kTooManyRequest;
    switch (rule) {
        case FailureStatus::Always200: return 200;
        case FailureStatus::Repeated: return is_internal || is_too_much ? kTryAgain : 200;
        case FailureStatus::Truthful: break;
    }
    // Tested before the internal code, since an outage that carries this code would else get 500
    // and look permanent.
    if (is_outage || is_too_much || code == kNotEnabled) return kTryAgain;
    if (code == base::codes::kNotExist) return 404;
    return is_internal ? 500 : 400;
}

}  // namespace

// The constructor fills the fields by position, so their order must match it. `began` is set there
// too, so the logged time includes what the frame does before the handler.
struct Reply::State {
    http::Answer answer;
    http::Headers headers;
    std::string route;
    bool log;
    FailureStatus failures;
    Clock::time_point began = Clock::now();
};

std::string SuccessBody(const json::Value& value) {
    std::string body = R"({"response":)";
    // A null value still yields an object: {"response":{}}.
    body += value.is_null() ? "{}" : json::Text(value);
    body += "}\n";
    return body;
}

std::string ErrorBody(std::string_view code, std::string_view message, const base::Reason& reason) {
    json::Object error{{"code", code}, {"message", message}};
    if (!reason.page.empty()) error.emplace("text", json::PageText(reason));
    // Messages may quote the request, so characters with a meaning in HTML are escaped.
    return json::Text(json::Object{{"response", json::Object{{"error", error}}}}, json::Escape::Html);
}

http::Response Redirect(const std::string& address) {
    http::Response response{.status = 301};
    response.headers.Add("Location", address);
    // Browsers would remember a permanent redirect and skip the server next time.
    response.headers.Add("Cache-Control", "no-store");
    return response;
}

Reply::Reply(http::Answer answer, http::Headers headers, std::string route, bool log, FailureStatus failures)
    : state_(new State{std::move(answer), std::move(headers), std::move(route), log, failures}) {}

void Reply::SetHeader(std::string name, std::string value) const {
    state_->headers.Set(std::move(name), std::move(value));
}

void Reply::Send(const Result& result) const {
    // No value means no envelope: the body is empty, and only the gathered headers go along.
    if (!result.value) return SendRaw({});
    Log("ok");
    SendEnvelope(SuccessBody(*result.value));
}

void Reply::Fail(std::exception_ptr error, std::optional<int> status) const {
    // These defaults are what the caller sees of an exception that isn't a base::Error; its text
    // goes into `cause`, for the log alone.
    std::string code(base::codes::kInternal);
    std::string message = code;
    std::string cause;
    base::Reason reason;
    bool is_outage = false;
    try {
        // Rethrowing is the way to learn the type of a stored exception. `error` must not be null.
        std::rethrow_exception(error);
    } catch (const base::Error& known) {
        is_outage = dynamic_cast<const storage::Unavailable*>(&known) != nullptr;
        code = known.Code();
        cause = known.Cause();
        // The store's text moves to the cause, and `message` keeps its default, the internal code.
        if (IsStoreText(known.what())) cause = std::string(known.what()) + ": " + cause;
        else message = known.what();
        reason = base::WholeReasonOf(known);
        // Without Redis, a cluster finds no session.
        if (reason.page.empty() && dynamic_cast<const state::Unavailable*>(&known))
            reason = base::OnPages("error.identity");
    } catch (const std::exception& unknown) {
        cause = unknown.what();
    } catch (...) {
        cause = "unknown exception";
    }
    // One line, and without a time: the log counts those that are the same, as all are during an outage.
    if (code == base::codes::kInternal && !cause.empty())
        base::log::Error("{} failed: {}", state_->route, message == code ? cause : message + ": " + cause);
    else if (state_->log) base::log::Refusal("request:{}, status:{}", state_->route, code);
    // A status given by the handler overrides the route's rule.
    SendEnvelope(ErrorBody(code, message, reason), status.value_or(StatusOf(state_->failures, code, is_outage)));
}

// Answers hold secrets and what people say, so the log gets nothing of them.
void Reply::Log(std::string_view status) const {
    if (!state_->log) return;
    const auto took = std::chrono::duration_cast<std::chrono::milliseconds>(Clock::now() - state_->began);
    base::log::Info("request:{}, status:{}, time:{} ms", state_->route, status, took.count());
}

void Reply::SendRaw(http::Response response) const {
    // The headers are copied at this moment, so a later SetHeader has no effect on this response.
    for (const auto& [name, value] : state_->headers.Fields()) response.headers.Add(name, value);
    state_->answer.Send(std::move(response));
}

// Like SendRaw, but only the head leaves now; the caller writes the body to the returned stream.
std::unique_ptr<http::Stream> Reply::Begin(http::Response head) const {
    for (const auto& [name, value] : state_->headers.Fields()) head.headers.Add(name, value);
    return state_->answer.Begin(std::move(head));
}

bool Reply::HasLeft() const { return state_->answer.HasLeft(); }

void Reply::SendEnvelope(std::string body, int status) const {
    http::Response response;
    response.status = status;
    response.headers.Add("Content-Type", "application/json; charset=utf-8");
    response.body = std::move(body);
    SendRaw(std::move(response));
}

}  // namespace api
