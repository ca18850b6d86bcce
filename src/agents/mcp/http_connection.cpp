/*
 * Talks to an MCP server by HTTP POST and picks the response to a request out of a plain JSON body
 * or an event stream. Ask numbers the request and lets a ResponseFinder look at the body while it
 * arrives, so that a stream can be left as soon as the response is there; Finish then reads what
 * remains. The first session id that an answer to Ask names goes along with later posts, and all
 * posts share one deadline.
 */
#include "agents/mcp/http_connection.h"

#include <fmt/format.h>

#include <algorithm>
#include <utility>

#include "base/text/utf8.h"
#include "base/text/values.h"
#include "http/status.h"

namespace agents {
namespace {

bool IsStream(const http::Response& response) {
    return base::Lower(response.headers.Get("Content-Type")).find("text/event-stream") != std::string::npos;
}

// Finds the response to one request in an answer, while it is still arriving.
class ResponseFinder {
public:
    explicit ResponseFinder(std::int64_t id) : id_(id) {}

    // Whether the response to the request is there. What follows it in a stream has no meaning for us.
    bool HasResponse(const http::Response& so_far) {
        // A plain JSON body can only be parsed when it is whole, so that is left to Finish.
        if (!IsStream(so_far)) return false;
        // Each call goes on where the last one stopped. After "data: {" without a line break,
        // begin_ is 0 and searched_ is 7: only newer bytes are searched, but the line is still cut
        // from its start.
        for (std::size_t end; !is_certain_ && (end = so_far.body.find('\n', searched_)) != std::string::npos;) {
            TakeLine(std::string_view(so_far.body).substr(begin_, end - begin_));
            begin_ = searched_ = end + 1;
        }
        if (!is_certain_) searched_ = so_far.body.size();
        return is_certain_;
    }

    // To be called once, since it moves the result out. A stream may stop without a last line
    // break or empty line; what is left then still counts as a line and an event.
    McpAnswer Finish(const http::Response& response, std::string_view method) {
        if (!HasResponse(response)) {
            if (IsStream(response)) {
                TakeLine(std::string_view(response.body).substr(begin_));
                EndEvent();
            } else if (!base::Trim(response.body).empty()) TakePayload(response.body);
        }
        if (!found_.response) found_.problem = Problem(response, method);
        return std::move(found_);
    }

private:
    void TakeLine(std::string_view line) {
        constexpr std::string_view kData = "data:";
        line = base::Trim(line);
        if (line.empty()) EndEvent();
        if (!line.starts_with(kData)) return;
        const std::string_view payload = base::Trim(line.substr(kData.size()));
        if (payload.empty() || payload == "[DONE]") return;
        // Nearly all events have one line. It counts at once, since some servers forget the empty line behind it.
        if (event_.empty() && TakePayload(payload)) return;
        // Comes here when the line isn't JSON by itself or others already wait. The lines {"id":1,
        // and "result":{}} are parsed together at the empty line.
        event_ += payload;
        event_ += '\n';
    }
    void EndEvent() {
        if (!event_.empty()) TakePayload(std::exchange(event_, {}));
    }
    // False when it isn't JSON, or not yet.
    bool TakePayload(std::string_view payload) {
        has_payload_ = true;
        json::Value value;
        try {
            value = json::Parse(payload);
        } catch (const base::Error& error) {
            broken_ = error.what();
            return false;
        }
        json::Object* const message = value.if_object();
        // True only says that it was JSON. Other messages are passed over and don't stay in
        // event_.
        if (!message || !IsResponse(*message)) return true;
        const json::Value* const id = message->if_contains("id");
        // With id_ 3, a response with id 2 is kept for now, and one with id 3 replaces it and ends
        // the search. The comparison must come before the move below, as `id` points into the
        // message.
        is_certain_ = id && *id == id_;
        // Some servers leave out the id: then the first response counts.
        if (is_certain_ || !found_.response) found_ = {std::move(*message), std::string(payload), {}};
        return true;
    }
    std::string Problem(const http::Response& response, std::string_view method) {
        // A tool's plain body that holds no response isn't a problem: it is handed on as the text.
        if (method == "tools/call") {
            if (IsStream(response)) return "no tool result found in event stream";
            found_.text = response.body;
            return {};
        }
        if (!has_payload_) return "empty mcp response";
        return broken_.empty() ? fmt::format("no {} result", method) : fmt::format("parse json failed: {}", broken_);
    }

    const std::int64_t id_;
    std::size_t begin_ = 0;  // of the line that is incomplete
    std::size_t searched_ = 0;
    std::string event_;  // the lines of one that isn't complete
    McpAnswer found_;
    bool is_certain_ = false;
    bool has_payload_ = false;
    std::string broken_;
};

void ThrowOnFailure(const http::Response& response) {
    constexpr int kFirstFailure = 400;
    constexpr std::size_t kMaxShown = 300;
    // Redirects that come through as a response pass as well, since only 400 and above count as
    // failures.
    if (response.status < kFirstFailure) return;
    const std::string body = base::ToUtf8(base::Trim(response.body));
    const std::string status = fmt::format("{} {}", response.status, http::StatusText(response.status));
    throw McpStatusError(response.status, fmt::format("http {}: {}", response.status,
                                                      body.empty() ? status : base::FirstBytes(body, kMaxShown)));
}

}  // namespace

http::Outgoing HttpMcpConnection::Post(const json::Object& message) const {
    using std::chrono::milliseconds;
    // With a limit of 20 s the deadline is 60 s after construction, so a request made after 50 s
    // gets only 10 s.
    const auto left = std::chrono::duration_cast<milliseconds>(deadline_ - std::chrono::steady_clock::now());
    if (left <= milliseconds::zero()) base::ThrowInternal("the server takes too long");
    http::Outgoing request{.method = "POST",
                           .url = server_.url,
                           .body = json::Text(message),
                           .timeLimit = std::min(limit_, left),
                           .onRedirect = server_.onRedirect,
                           .stop = stop_};
    request.headers.Add("Content-Type", "application/json");
    request.headers.Add("Accept", "application/json, text/event-stream");
    request.headers.Add("MCP-Protocol-Version", "2025-03-26");
    if (const auto token = base::Trim(server_.token); !token.empty())
        request.headers.Add("Authorization", std::string("Bearer ").append(token));
    if (!session_.empty()) request.headers.Add("Mcp-Session-Id", session_);
    return request;
}

McpAnswer HttpMcpConnection::Ask(std::string_view method, json::Object params) {
    ResponseFinder finder(++last_id_);
    http::Outgoing request = Post(McpRequest(last_id_, method, std::move(params)));
    request.isComplete = [&](const http::Response& so_far) { return finder.HasResponse(so_far); };
    const http::Response response = client_.Send(request);
    // Taken before the status is checked, so a failed answer can also name the session.
    if (session_.empty()) session_ = response.headers.Get("Mcp-Session-Id");
    ThrowOnFailure(response);
    return finder.Finish(response, method);
}

void HttpMcpConnection::Notify(std::string_view method) {
    try {
        http::Outgoing request = Post(McpRequest({}, method, {}));
        // Nothing in a stream is awaited here, and it could stay open, so its headers are enough.
        request.isComplete = IsStream;
        client_.Send(request);
    } catch (const base::Error&) {
        // Whether the server has heard it shows at the next request.
    }
}

}  // namespace agents
