/*
 * Lets several processes share one running MCP server by sending each request to the process that
 * holds the server's lock. ListTools and CallTool build a request, and Do either claims the lock
 * and works through LocalMcpServers, or sends the request as JSON to the holder, where DoForOther
 * runs it through the same DoHere. A caller that is stopped meanwhile sends the request's id on a
 * second topic, which leads to Cancel. The maps of held locks and of requests from others are
 * shared between threads and guarded by mutex_.
 */
#include "agents/mcp/shared_servers.h"

#include <algorithm>
#include <condition_variable>

#include "base/crypto/crypto.h"
#include "base/sleep.h"

namespace agents {
namespace {

using namespace std::chrono_literals;
using Clock = std::chrono::steady_clock;
using std::chrono::milliseconds;

constexpr const char* kTopic = "local_mcp";
constexpr const char* kCancelTopic = "local_mcp_cancel";
constexpr auto kCancelLimit = 5s;
constexpr auto kPause = 50ms;

struct ToolList {
    std::vector<MCPToolDef> tools;
};
BOOST_DESCRIBE_STRUCT(ToolList, (), (tools))

milliseconds LeftUntil(Clock::time_point deadline) {
    // Never negative, and cut to whole milliseconds: with 0.9 ms left it gives 0, which Do takes
    // as the end.
    return std::max(0ms, std::chrono::duration_cast<milliseconds>(deadline - Clock::now()));
}

}  // namespace

// As it travels to the process that runs the server.
struct LocalMcpRequest {
    std::string project;
    std::string user;
    std::string folder;
    std::vector<std::string> closedFiles;
    std::string command;
    std::vector<std::string> args;
    std::map<std::string, std::string> env;
    std::string lock;
    std::string id;
    std::string asker;
    std::string tool;  // "": its list of tools is wanted
    json::Value arguments;
    // The time that is left, not a deadline, since the steady clocks of two processes need not
    // agree.
    std::int64_t limit = 0;  // in milliseconds

    McpUser User() const { return {project, user, folder, {closedFiles.begin(), closedFiles.end()}}; }
};
BOOST_DESCRIBE_STRUCT(LocalMcpRequest, (),
                      (project, user, folder, closedFiles, command, args, env, lock, id, asker, tool, arguments, limit))

namespace {

LocalMcpRequest RequestTo(const McpUser& user, const StdioMCPSpec& spec) {
    LocalMcpRequest request{.project = user.project,
                            .user = user.user,
                            .folder = user.folder,
                            .closedFiles = {user.closedFiles.begin(), user.closedFiles.end()},
                            .command = spec.command,
                            .args = spec.args,
                            .env = spec.env};
    // Taken while only the user and the program are filled in, so all requests for one server get
    // the same name. With the tool or the id set before this, each call would get a lock, and a
    // server, of its own.
    request.lock = "local_mcp#" + base::Sha256(json::Text(json::ToValue(request)));
    return request;
}

}  // namespace

// The two subscriptions are the last members, so requests can arrive only once the mutex and the
// maps exist, and the subscriptions are destroyed before them.
SharedMcpServers::SharedMcpServers(LocalMcpServers& local, state::Locks& locks, state::Asks& asks)
    : local_(local),
      locks_(locks),
      asks_(asks),
      serving_(asks.Serve(kTopic, [this](const std::string& body) { return DoForOther(body); })),
      canceling_(asks.Serve(kCancelTopic, [this](const std::string& id) {
          Cancel(id);
          return std::string();
      })) {}

std::vector<MCPToolDef> SharedMcpServers::ListTools(const McpUser& user, const StdioMCPSpec& spec, milliseconds time) {
    return json::To<ToolList>(json::Parse(Do(RequestTo(user, spec), {time}))).tools;
}

std::string SharedMcpServers::CallTool(const McpUser& user, const StdioMCPSpec& spec, const std::string& tool,
                                       json::Value arguments, const LocalMcpServers::Limits& limits) {
    LocalMcpRequest request = RequestTo(user, spec);
    request.asker = limits.asker;
    request.tool = tool;
    request.arguments = std::move(arguments);
    return Do(std::move(request), limits);
}

std::string SharedMcpServers::Do(LocalMcpRequest request, const LocalMcpServers::Limits& limits) {
    const auto deadline = Clock::now() + limits.time;
    request.id = base::RandomHex(16);
    while (true) {
        // Each round gets only what remains of the caller's time: of 30 s, a second try after 2 s
        // has 28 s. The asker is not copied, as DoHere takes it from the request.
        const LocalMcpServers::Limits left{LeftUntil(deadline), limits.stop};
        if (const state::LockHandle hold = Claim(request.lock)) return DoHere(request, left, hold);
        try {
            request.limit = left.time.count();
            return DoThere(request, left);
        } catch (const base::Error& error) {
            // The other process has just ended the server, and nothing was done.
            if (error.Code() != base::codes::kNotReady || limits.stop.stop_requested() || LeftUntil(deadline) == 0ms)
                throw;
        }
        base::Sleep(kPause, limits.stop);
    }
}

// Null also when the lock is still held but may be lost, since no new work may start under it.
state::LockHandle SharedMcpServers::Held(const std::string& lock) {
    const std::lock_guard all(mutex_);
    const auto found = holds_.find(lock);
    state::LockHandle hold = found == holds_.end() ? nullptr : found->second.lock();
    return hold && !hold->StopToken().stop_requested() ? hold : nullptr;
}

state::LockHandle SharedMcpServers::Claim(const std::string& lock) {
    if (state::LockHandle hold = Held(lock)) return hold;
    state::LockHandle hold = locks_.TryLock(lock);
    if (!hold) return Held(lock);  // another request may have got it meanwhile
    const std::lock_guard all(mutex_);
    std::erase_if(holds_, [](const auto& each) { return each.second.expired(); });
    // Only a weak pointer is kept: a shared one would hold the lock after the server had ended,
    // and no other process could take over.
    holds_[lock] = hold;
    return hold;
}

std::string SharedMcpServers::DoHere(const LocalMcpRequest& request, const LocalMcpServers::Limits& limits,
                                     state::LockHandle hold) {
    std::string answer;
    const auto work = [&](McpConnection& connection) {
        // This may run twice, as Use repeats the work when the server dies. So the answer is
        // assigned anew, and the arguments are copied, not moved.
        answer = request.tool.empty() ? json::Text(json::ToValue(ToolList{agents::ListTools(connection)}))
                                      : agents::CallTool(connection, request.tool, request.arguments);
    };
    local_.Use(request.User(), {request.command, request.args, request.env},
               {.time = limits.time, .stop = limits.stop, .hold = std::move(hold), .asker = request.asker}, work);
    return answer;
}

std::string SharedMcpServers::DoThere(const LocalMcpRequest& request, const LocalMcpServers::Limits& limits) {
    struct Answer {
        std::mutex mutex;
        std::condition_variable_any came;
        bool isThere = false;
        std::exception_ptr failure;
        std::string text;
    };
    // Shared with the callback, which may still come after a canceled wait has left this function.
    const auto answer = std::make_shared<Answer>();
    asks_.AskHolder(locks_, request.lock, kTopic, json::Text(json::ToValue(request)), limits.time,
                    [answer](std::exception_ptr failure, std::string text) {
                        const std::lock_guard lock(answer->mutex);
                        answer->isThere = true;
                        answer->failure = std::move(failure);
                        answer->text = std::move(text);
                        answer->came.notify_all();
                    });
    std::unique_lock lock(answer->mutex);
    // False only when the caller was stopped before an answer came. The holder is then told to
    // stop too, and nobody waits for its reply.
    if (!answer->came.wait(lock, limits.stop, [&] { return answer->isThere; })) {
        asks_.AskHolder(locks_, request.lock, kCancelTopic, request.id, kCancelLimit,
                        [](const std::exception_ptr&, const std::string&) {});
        base::ThrowInternal("the request was canceled");
    }
    // Rethrown in the caller's thread, where Do looks for kNotReady to try again.
    if (answer->failure) std::rethrow_exception(answer->failure);
    return std::move(answer->text);
}

std::string SharedMcpServers::DoForOther(const std::string& body) {
    const auto request = json::To<LocalMcpRequest>(json::Parse(body));
    state::LockHandle hold = Held(request.lock);
    // Thrown before any work, so the asker can safely repeat the request. The lock is not claimed
    // here: the asker may get it in its next round.
    if (!hold) throw base::Error(base::codes::kNotReady, "the server has just ended");
    std::stop_source stop;
    {
        const std::lock_guard all(mutex_);
        asked_[request.id] = stop;
    }
    // The deleter runs at the end of the scope even for a null pointer, so the entry goes away
    // when DoHere throws, too.
    const std::shared_ptr<void> forget(nullptr, [&](void*) {
        const std::lock_guard all(mutex_);
        asked_.erase(request.id);
    });
    return DoHere(request, {milliseconds(request.limit), stop.get_token()}, std::move(hold));
}

void SharedMcpServers::Cancel(const std::string& id) {
    std::stop_source stop = [&] {
        const std::lock_guard all(mutex_);
        const auto found = asked_.find(id);
        // An unknown id, as of work that is already done, gives a source without a state, on which
        // the stop request has no effect.
        return found == asked_.end() ? std::stop_source(std::nostopstate) : found->second;
    }();
    // Outside the mutex, since it runs the callbacks of whoever waits.
    stop.request_stop();
}

}  // namespace agents
