#include "triggers/listeners/redis_lists.h"

#include <fmt/format.h>

#include <chrono>
#include <optional>

#include "accounts/credentials/credentials.h"
#include "base/error.h"
#include "base/log/log.h"
#include "base/reason.h"
#include "base/text/utf8.h"
#include "base/text/values.h"
#include "engine/node.h"
#include "state/unavailable.h"
#include "triggers/listeners/listener.h"

namespace triggers {
namespace {

using namespace std::chrono_literals;
using Clock = std::chrono::steady_clock;

const std::string kCredential = "redis-auth";
constexpr auto kTimeout = 5s;         // less than a shutdown may take
constexpr auto kTimeoutOfCheck = 2s;  // somebody waits for it
// A pop is never cut off, since an element may already be on its way. So this is also how long a stop may take.
constexpr auto kPopTimeout = 1s;

struct Redis {
    std::string host;
    std::int64_t port = 0;
    std::string auth;
};
BOOST_DESCRIBE_STRUCT(Redis, (), (host, port, auth))

// Nothing when the list stays empty.
std::optional<std::string> Pop(state::RedisConnection& connection, const state::RedisCommand& command,
                               const std::stop_token& stop) {
    connection.Append(command);
    connection.Flush();
    for (const auto sent = Clock::now();;) {
        for (state::RedisReply& reply : connection.ReceiveArrived())
            return reply.elements.size() < 2 ? std::nullopt : std::move(reply.elements[1].text);
        if (Clock::now() - sent > kPopTimeout + (stop.stop_requested() ? kPopTimeout : kTimeout))
            throw state::Unavailable("redis: no answer in time");
        connection.IsReadable(kPopTimeout);
    }
}

// As Redis puts it.
std::string_view CauseIn(const state::Unavailable& error) {
    constexpr std::string_view kOrigin = "redis: ";
    std::string_view cause = error.Cause();
    if (cause.starts_with(kOrigin)) cause.remove_prefix(kOrigin.size());
    return cause;
}

}  // namespace

std::string_view ProblemOfRedisList(std::string_view method, std::int64_t database, std::string_view key) {
    if (!base::SameIgnoringCase(method, "lpush") && !base::SameIgnoringCase(method, "rpush"))
        return "method is required, only [lpush rpush] allowed";
    if (database < 0) return "select should be > 0";
    return base::Trim(key).empty() ? "key should be set" : "";
}

RedisLists::List RedisLists::Read(const Target& target) const {
    const engine::Settings settings(target.settings);
    const std::string method = settings.Trimmed("method");
    List list{.database = settings.Integer("select"),
              .key = settings.Trimmed("key"),
              .pushedLeft = base::SameIgnoringCase(method, "lpush")};
    if (const auto problem = ProblemOfRedisList(method, list.database, list.key); !problem.empty())
        base::ThrowInvalid(std::string(problem), list.database < 0 ? base::Reason() : base::OnPages("mend.incomplete"));
    const auto credential =
        credentials_.Need<Redis>(target.project, kCredential, settings.Integer("cred"), target.node);
    list.server = {credential.host, std::to_string(credential.port), credential.auth};
    return list;
}

void RedisLists::Enter(state::RedisConnection& connection, const List& list) {
    if (!base::Trim(list.server.password).empty()) connection.Call({"AUTH", list.server.password});
    connection.Call({"SELECT", std::to_string(list.database)});
    connection.Call({"LLEN", list.key});  // refused when the key holds something else
}

// A server that can't be reached may come back, but one that refuses the password or the database will do so again.
void RedisLists::Check(const Target& target, const std::optional<PortAddress>& /*current*/) {
    const List list = Read(target);
    std::optional<state::RedisConnection> connection;
    try {
        connection.emplace(state::RedisAddress{list.server.host, list.server.port, ""}, kTimeoutOfCheck);
        Enter(*connection, list);
    } catch (const state::Unavailable& error) {
        if (connection && !connection->IsBroken())
            base::ThrowInvalid(error.Cause(), base::OnPages("error.source_refused").With("cause", CauseIn(error)));
    }
}

std::string RedisLists::Credential(const Target& target) {
    return credentials_.StoredParameters(target.project, kCredential,
                                         engine::Settings(target.settings).Integer("cred"));
}

void RedisLists::Listen(Listener& listener) {
    const List list = Read(listener.For());
    state::RedisConnection connection({list.server.host, list.server.port, ""}, kTimeout);
    Enter(connection, list);
    const state::RedisCommand pop = {list.pushedLeft ? "BRPOP" : "BLPOP", list.key,
                                     std::to_string(kPopTimeout.count())};
    listener.Ready(fmt::format("the list {} at {}:{}", list.key, list.server.host, list.server.port));
    while (!listener.StopToken().stop_requested()) {
        const std::optional<std::string> element = Pop(connection, pop, listener.StopToken());
        if (!element) continue;
        // What arrives after a stop belongs to the next listener.
        if (listener.StopToken().stop_requested() || listener.StartRuns({&*element, 1}) == 0)
            GiveBack(listener.For(), list, *element);
    }
}

// To the end that it came from. On a new connection, since the other one may have been idle for long.
void RedisLists::GiveBack(const Target& target, const List& list, const std::string& element) try {
    state::RedisConnection connection({list.server.host, list.server.port, ""}, kTimeoutOfCheck);
    Enter(connection, list);
    connection.Call({list.pushedLeft ? "RPUSH" : "LPUSH", list.key, element});
} catch (const state::Unavailable& error) {
    base::log::Error("[{}] workflow {} has started no run for this element, and it can't return to its list: {}: {}",
                     target.kind, target.workflowId, error.Cause(), base::FirstCharacters(element, 1000));
}

}  // namespace triggers
