/*
 * Lets outside programs start a published workflow over HTTP and turns the outcome of the run into
 * an HTTP answer. The handler made in Register finds the workflow by method and path, checks that
 * it is enabled, then the caller's address and secrets, and only then builds the start request
 * from the body. Depending on the trigger, it answers with the run's uid at once or goes through
 * Wait, which passes the finished run to AnswerOf. Call skips those checks but shares StartOf and
 * Wait, so both ways give the same trigger data and answers.
 */
#include "api/workflows/published.h"

#include <fmt/format.h>

#include "api/frame/routes.h"
#include "api/workflows/source.h"
#include "base/crypto/crypto.h"
#include "base/json/json_structure.h"
#include "base/json/sort_keys.h"
#include "config/settings.h"
#include "runs/places/caller_places.h"
#include "runs/runs.h"
#include "storage/database.h"
#include "workflows/bindings/trigger_tokens.h"
#include "workflows/document/node_types.h"

namespace api {

namespace {

using base::codes::kInvalidParams;
using base::codes::kNotExist;
using base::codes::kPermissionDenied;

constexpr int kUnreadable = 400;  // the same would never be taken
constexpr int kFailed = 422;      // many senders repeat what got 500 or more, and half of the work may be done

// The path as it came, unless it is written in the usual way.
std::string RawPathOf(const http::Request& request) {
    // These characters, letters and digits stand for themselves in a path; any other byte becomes
    // % and two upper-case hex digits.
    constexpr std::string_view kPlain = "-_.~$&+,/:;=@";
    constexpr std::string_view kHex = "0123456789ABCDEF";
    std::string usual;
    for (const char c : request.path) {
        const auto byte = static_cast<unsigned char>(c);
        if ((c >= '0' && c <= '9') || (c >= 'A' && c <= 'Z') || (c >= 'a' && c <= 'z') || kPlain.find(c) != kPlain.npos)
            usual += c;
        else usual.append(1, '%').append(1, kHex[byte >> 4]).append(1, kHex[byte & 15]);
    }
    // For "/a b" sent as "/a%20b" the rebuilt text is equal and the result is empty. For "/a/b"
    // sent as "/a%2Fb" the rebuilt text is "/a/b", so the raw form is kept, as the path alone no
    // longer shows which slash was escaped.
    return usual == request.rawPath ? std::string() : request.rawPath;
}

// A request other than POST yields null, whatever body it has, and the trigger data then says
// "Body":null.
json::Value BodyOf(const http::Request& request) {
    if (request.method != "POST") return nullptr;
    try {
        json::Value body = json::Parse(request.body);
        // Else every expression on it would be empty.
        json::CheckReadable(body);
        // Two bodies that differ only in the order of their keys give the same trigger data.
        json::SortKeys(body);
        return body;
    } catch (const base::Error& error) {
        throw base::Error(base::codes::kInternal, fmt::format("the request's body is no JSON: {}", error.what()));
    }
}

// The output of the workflow's start node. Only the body is JSON of unknown shape, so only it goes through json::Value.
std::string TriggerDataOf(const http::Request& request) {
    // Adds the quotes and escapes itself, which is why the placeholders for path and query in the
    // format string have no quotes around them.
    const auto text = [](std::string_view value) { return json::Text(json::Value(value), json::Escape::Html); };
    const bool is_v6 = request.peer.find(':') != std::string::npos;
    return fmt::format(
        R"({{"URL":{{"Scheme":"","Opaque":"","User":null,"Host":"","Path":{},"RawPath":{},"OmitHost":false,)"
        R"("ForceQuery":false,"RawQuery":{},"Fragment":"","RawFragment":""}},"Body":{},"RemoteAddr":"{}:{}"}})",
        text(request.path), text(RawPathOf(request)), text(request.rawQuery),
        json::Text(BodyOf(request), json::Escape::Html), is_v6 ? "[" + request.peer + "]" : request.peer,
        request.peerPort);
}

void CheckAddress(const workflows::API& api, const std::string& address) {
    if (api.whitelistIps.empty()) return;
    if ((";" + api.whitelistIps + ";").find(";" + address + ";") == std::string::npos)
        throw base::Error(kPermissionDenied, address + " not in whitelist");
}

void CheckSecrets(const workflows::API& api, const http::Request& request, const Caller& caller) {
    // Saving refuses such an API, but earlier versions stored it.
    if (!api.HasValidVerification()) throw caller.Refusal(kPermissionDenied, "notice_api_verification_invalid");
    // A missing header and a wrong value get different messages, so that a caller can tell a
    // forgotten header from a bad secret.
    if (api.loginVerification == "Token") {
        const std::string_view token = request.headers.Get("Token");
        if (token.empty()) throw caller.Refusal(kInvalidParams, "notice_token_required");
        if (!base::SameSecret(token, api.headerToken)) throw caller.Refusal(kInvalidParams, "notice_invalid_token");
    } else if (api.loginVerification == "Password") {
        const std::string_view user = request.headers.Get("User");
        const std::string_view password = request.headers.Get("Password");
        if (user.empty() || password.empty()) throw caller.Refusal(kInvalidParams, "notice_user_pwd_field_required");
        // Compared before the condition below, so that both values are checked whatever the other
        // gives. The message doesn't tell which of the two was wrong.
        const bool same_user = base::SameSecret(user, api.headerUser);
        if (!base::SameSecret(password, api.headerPassword) || !same_user)
            throw caller.Refusal(kInvalidParams, "notice_user_pwd_field_invalid");
    }
}

// Throws base::Error if a POST body can't be read; nothing has been started by then.
runs::StartRequest StartOf(const workflows::Workflow& workflow, const http::Request& call) {
    return {.kind = runs::StartKind::Outside,
            .workflow = runs::StoredWorkflow(workflow),
            .data = TriggerDataOf(call),
            .parent = SourceOf(call.headers)};
}

// The body is built as a success, and the code -1 inside it tells of the timeout. The uid lets the
// caller find the run later. The limit is given in whole seconds.
std::string LateAnswer(const runs::Result& run) {
    return SuccessBody(
        json::Object{{"data", json::Object()},
                     {"code", -1},
                     {"msg", fmt::format("execute timeout(more than {}s)", run.timeout / std::chrono::seconds(1))},
                     {"uid", run.uid}});
}

// The cause of a failure is for the workflow's author, who finds it by the uid.
http::Response AnswerOf(runs::Result run) {
    // The status stays 422 unless the last branch is reached, so a late run has it too. The order
    // of the branches matters: lateness and an unclear end are asked about before the output is
    // looked at. A run that has both an output and an error counts as answered, with 200 and its
    // output.
    http::Response answer{.status = kFailed};
    answer.headers.Add("Content-Type", "application/json; charset=utf-8");
    if (run.IsLate()) answer.body = LateAnswer(run);
    else if (run.IsUnclear()) answer.body = ErrorBody(base::codes::kInternal, run.error);
    else if (run.output.empty() && !run.error.empty())
        answer.body = ErrorBody(base::codes::kInternal, fmt::format("execution {} failed", run.uid));
    else {
        answer.status = 200;
        answer.body = std::move(run.output);
    }
    return answer;
}

}  // namespace

// Whoever opens the address in a browser sends GET.
void PublishedApi::RefuseUnknown(const http::Request& request) {
    // Looks up the same path under the other method, so a GET to an address that takes POST is
    // told so. Each way out throws, as [[noreturn]] demands.
    const std::string_view other = request.method == "GET" ? "POST" : "GET";
    if (tokens_.GetWebHookByToken(fmt::format("{} {}", other, request.path)))
        throw base::Error(kNotExist, fmt::format("This address takes {} requests only.", other));
    throw base::Error(kNotExist);
}

void PublishedApi::Register(Routes& routes) {
    const auto call = [this](const Caller& caller, const http::Request& request, const Reply& reply) {
        // The key is the method, a space and the path, such as "POST /api/ann/sales/report".
        // RefuseUnknown builds its key in the same form.
        const auto target = tokens_.GetWebHookByToken(request.method + " " + request.path);
        if (!target || !target->api) RefuseUnknown(request);
        if (!target->workflow.enabled) throw base::Error(kNotEnabled);
        CheckAddress(*target->api, caller.clientAddress);
        CheckSecrets(*target->api, request, caller);

        // Only now is the body parsed, which takes many times its size.
        runs::StartRequest start;
        // Only errors from building the start get status 400 here; the refusals above leave the
        // handler as exceptions.
        try {
            start = StartOf(target->workflow, request);
        } catch (const base::Error&) {
            return reply.Fail(std::current_exception(), kUnreadable);
        }
        // Has to come before `start` is moved into the run below.
        places_.Mark(start, caller.clientAddress);
        // Holds its own copy of `reply`, so it can still answer after this handler has returned.
        start.whenAborted = [reply] { reply.Fail(std::make_exception_ptr(storage::Unavailable("aborted"))); };
        try {
            // The type of the trigger decides: if its callers don't wait, the uid is the whole
            // answer. Otherwise the reply is sent from the callback, raw, because AnswerOf has
            // already set status, headers and body.
            if (!types_.Traits(target->workflow.triggerApp).callerWaits)
                return reply.Send(Ok(json::Object{{"uid", runs_.CreateExecution(std::move(start))}}));
            Wait(std::move(start),
                 [reply](http::Response answer, const std::string&) { reply.SendRaw(std::move(answer)); });
        } catch (const storage::UnclearCommit&) {
            // The caller is answered once it is certain that the run doesn't begin.
        }
    };
    // Decides from method and path alone whether a large body is taken, so a request to an unknown
    // address doesn't get that allowance.
    const auto exists = [this](const http::Request& head) {
        return tokens_.GetWebHookByToken(head.method + " " + head.path) != nullptr;
    };
    // The route is open to everybody because the handler does its own checks of address and
    // secrets.
    const RouteOptions options{Right::Public,
                               {.session = SessionUse::Ignore,
                                .projectInPath = true,
                                .failures = FailureStatus::Truthful,
                                .largeBody = exists,
                                .forPages = true}};
    routes.Get("/api/:user/:module/:function", options, call);
    routes.Post("/api/:user/:module/:function", options, call);

    // Old addresses of the same workflows. Nobody is given such a token any more, so none is valid.
    const RouteOptions old_options{Right::Public, {.session = SessionUse::Read}};
    routes.Post("/webhook/async-api/:token", old_options, [this](const Caller& caller, const http::Request&) -> Result {
        if (settings_.isCloudQuenriftHost) throw base::Error(kPermissionDenied);
        throw caller.Refusal(kInvalidParams, "invalid_request_param");
    });
    // Starts nothing: any token gets the same empty answer.
    routes.Post("/webhook/sync-api/:token", old_options, [](const Caller&) { return Empty(); });
}

// An unreadable body throws from here, and `answer` is then never called. If it isn't known
// whether the caller is a stranger, he counts as none.
void PublishedApi::Call(const workflows::Workflow& workflow, const http::Request& request, const Caller& caller,
                        AnswerHandler answer) {
    runs::StartRequest start = StartOf(workflow, request);
    start.byStranger = caller.byStranger.value_or(false);
    start.begunBy = StarterOf(caller, request.headers);
    Wait(std::move(start), std::move(answer));
}

void PublishedApi::Wait(runs::StartRequest request, AnswerHandler answer) {
    auto hear = [answer = std::move(answer)](runs::Result run) {
        // Copied first, because the next line moves the run away.
        const std::string uid = run.uid;
        answer(AnswerOf(std::move(run)), uid);
    };
    runs_.Call(std::move(request), std::move(hear), kOutsideCaller);
}

}  // namespace api
