/*
 * Sends the head of the response on the calling thread, then lets a worker run the work and write
 * its result or error as the body, when the head can no longer change. One stop source joins both
 * reasons to end early, the client's leaving and the member's being shut out, and the work sees
 * just its token.
 */
#include "api/frame/trials.h"

#include "accounts/projects/members_at_work.h"
#include "api/frame/caller.h"
#include "api/frame/reply.h"
#include "base/error.h"
#include "base/log/log.h"

namespace api {

void Trials::Run(const Caller& caller, const Reply& reply,
                 std::function<json::Value(const std::stop_token& gone)> work) {
    // An agent ends by itself, and a program has the project's key.
    auto member = caller.IsPerson() ? at_work_.Begin(caller.project, caller.user) : nullptr;
    // Counting before comparing keeps two callers from both taking the last place: a 17th sees 17,
    // gives it back and throws.
    if (++running_ > kMax) {
        --running_;
        throw base::Error(base::codes::kTooManyRequest);
    }
    // The response begins at once, because only a stream notices that the client has disconnected.
    http::Response head;
    head.headers.Add("Content-Type", "application/json; charset=utf-8");
    const std::shared_ptr<http::Stream> stream = reply.Begin(std::move(head));
    std::stop_source gone;
    stream->WhenGone([gone]() mutable { gone.request_stop(); });
    workers_.Post([this, stream, work = std::move(work), gone, member = std::move(member)] {
        const std::stop_callback shut_out(member ? member->End() : std::stop_token(),
                                          [gone]() mutable { gone.request_stop(); });
        std::string body;
        try {
            body = SuccessBody(work(gone.get_token()));
        } catch (const base::Error& error) {
            body = ErrorBody(error.Code(), error.what(), base::WholeReasonOf(error));
        } catch (const std::exception& error) {
            base::log::Error("a trial failed: {}", error.what());
            body = ErrorBody(base::codes::kInternal, base::codes::kInternal);
        }
        --running_;
        stream->Write(body);
    });
}

}  // namespace api
