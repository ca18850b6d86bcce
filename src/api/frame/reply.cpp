#include "api/frame/reply.h"

#include <chrono>

#include "base/json/page_text.h"
#include "base/log/log.h"
#include "storage/database.h"

namespace api {

namespace {

using Clock = std::chrono::steady_clock;

// The storage layer's own messages mean nothing to callers.
bool IsStoreText(std::string_view message) {
    return message == storage::kNoRow || message == storage::kDuplicateKey || message == storage::kUnavailable;
}

}  // namespace

struct Reply::State {
    http::Answer answer;
    http::Headers headers;
    std::string route;
    bool log;
    bool retried;
    Clock::time_point began = Clock::now();
};

std::string SuccessBody(const json::Value& value) {
    std::string body = R"({"response":)";
    body += value.is_null() ? "{}" : json::Text(value);
    body += "}\n";
    return body;
}

std::string ErrorBody(std::string_view code, std::string_view message, const base::Reason& reason) {
    json::Object error{{"code", code}, {"message", message}};
    if (!reason.page.empty()) error.emplace("text", json::PageText(reason));
    return json::Text(json::Object{{"response", json::Object{{"error", error}}}}, json::Escape::Html);
}

http::Response Redirect(const std::string& address) {
    http::Response response{.status = 301};
    response.headers.Add("Location", address);
    // Browsers would remember a permanent redirect and skip the server next time.
    response.headers.Add("Cache-Control", "no-store");
    return response;
}

Reply::Reply(http::Answer answer, http::Headers headers, std::string route, bool log, bool retried)
    : state_(new State{std::move(answer), std::move(headers), std::move(route), log, retried}) {}

void Reply::SetHeader(std::string name, std::string value) const {
    state_->headers.Set(std::move(name), std::move(value));
}

void Reply::Send(const Result& result) const {
    if (!result.value) return SendRaw({});
    Log("ok");
    SendEnvelope(SuccessBody(*result.value));
}

void Reply::Fail(std::exception_ptr error, int status) const {
    std::string code(base::codes::kInternal);
    std::string message = code;
    std::string cause;
    base::Reason reason;
    try {
        std::rethrow_exception(error);
    } catch (const base::Error& known) {
        code = known.Code();
        cause = known.Cause();
        if (IsStoreText(known.what())) cause = std::string(known.what()) + ": " + cause;
        else message = known.what();
        reason = base::WholeReasonOf(known);
    } catch (const std::exception& unknown) {
        cause = unknown.what();
    } catch (...) {
        cause = "unknown exception";
    }
    // One line, and without a time: the log counts those that are the same, as all are during an outage.
    if (code == base::codes::kInternal && !cause.empty())
        base::log::Error("{} failed: {}", state_->route, message == code ? cause : message + ": " + cause);
    else if (state_->log) base::log::Refusal("request:{}, status:{}", state_->route, code);
    const bool may_succeed = code == base::codes::kInternal || code == base::codes::kTooManyRequest;
    SendEnvelope(ErrorBody(code, message, reason), state_->retried && may_succeed ? 503 : status);
}

// Answers hold secrets and what people say, so the log gets nothing of them.
void Reply::Log(std::string_view status) const {
    if (!state_->log) return;
    const auto took = std::chrono::duration_cast<std::chrono::milliseconds>(Clock::now() - state_->began);
    base::log::Info("request:{}, status:{}, time:{} ms", state_->route, status, took.count());
}

void Reply::SendRaw(http::Response response) const {
    for (const auto& [name, value] : state_->headers.Fields()) response.headers.Add(name, value);
    state_->answer.Send(std::move(response));
}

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
