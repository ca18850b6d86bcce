/*
 * Keeps a thread for each bot that has to be listened to. `Run` calls `Follow`, which compares the
 * stored bots with the running connections, ends those that no longer fit and starts what is
 * missing; then it waits for a broadcast or for the interval to pass. Each thread stays in
 * `Listen`, which calls the platform again after a pause. Only the thread in `Run` changes the
 * list of connections, so the mutex guards just the flag.
 */
#include "chat/messages/connections.h"

#include <pthread.h>

#include <algorithm>
#include <set>

#include "base/backoff.h"
#include "base/error.h"
#include "base/log/log.h"
#include "base/sleep.h"
#include "chat/bots/bot_problems.h"
#include "chat/bots/bots.h"
#include "chat/commands/bot_commands.h"

namespace chat {
namespace {

using namespace std::chrono_literals;

// So often the credentials are read without any hint.
constexpr auto kInterval = 10s;
// Also the limit in `Listen` above which a failure is noted as a problem of the bot.
constexpr std::chrono::milliseconds kFirstPause = 1s;
constexpr std::chrono::milliseconds kMaxPause = 60s;

}  // namespace

Connections::Connections(Bots& bots, MessageFlow& flow, BotProblems& problems, state::Broadcast& broadcast)
    : bots_(bots),
      flow_(flow),
      problems_(problems),
      subscription_(broadcast.Subscribe(kBotsChannel, [this](const std::string&) {
          // A change may come while `Follow` is reading, when nobody waits. The flag keeps it, and
          // the next wait returns at once.
          const std::lock_guard lock(mutex_);
          has_changed_ = true;
          changed_.notify_all();
      })) {}

void Connections::Run(const std::stop_token& stop) {
    while (!stop.stop_requested()) {
        try {
            // A failed read leaves the connections as they are, since all bots are gathered before
            // any connection is touched.
            Follow();
        } catch (const base::Error& error) {
            base::log::Error("can't read which bots there are: {}", error.what());
        }
        std::unique_lock lock(mutex_);
        changed_.wait_for(lock, stop, kInterval, [this] { return has_changed_; });
        has_changed_ = false;
    }
    // All are told to stop before the first is joined, so that their endings overlap instead of
    // adding up.
    for (Connection& connection : connections_) connection.thread.request_stop();
    connections_.clear();
}

void Connections::Follow() {
    struct Wanted {
        Platform* platform;
        Bot bot;
    };
    std::vector<Wanted> wanted;
    std::set<std::string> accounts;
    for (const auto& platform : bots_.Platforms())
        for (Bot& bot : bots_.All(*platform))
            // Two projects may have the same bot.
            if (platform->IsListenedTo(bot) && accounts.insert(std::string(platform->key) + "#" + bot.id).second)
                wanted.push_back({platform.get(), std::move(bot)});

    // Changed parameters make it another connection: the old one ends and a new one starts.
    const auto is = [](const Connection& connection, const Wanted& other) {
        return connection.platform == other.platform && connection.bot.credentialId == other.bot.credentialId &&
               connection.bot.parameters == other.bot.parameters;
    };
    std::list<Connection> old;
    for (auto next = connections_.begin(); next != connections_.end();) {
        // The iterator moves on first, because `splice` takes this element into the other list.
        const auto connection = next++;
        if (std::ranges::any_of(wanted, [&](const Wanted& each) { return is(*connection, each); })) continue;
        connection->thread.request_stop();
        old.splice(old.end(), connections_, connection);
    }
    // Joins the stopped threads. This must come before new ones start, or a bot with changed
    // parameters would have two connections at once.
    old.clear();
    for (Wanted& each : wanted) {
        if (std::ranges::any_of(connections_, [&](const Connection& connection) { return is(connection, each); }))
            continue;
        // The thread gets a reference to its element, so that is put in the list first. A
        // `std::list` never moves its elements, not even in `splice`.
        Connection& connection = connections_.emplace_back(Connection{each.platform, std::move(each.bot), {}});
        connection.thread = std::jthread(
            [this, &connection](const std::stop_token& stop) { Listen(*connection.platform, connection.bot, stop); });
    }
}

void Connections::Listen(Platform& platform, const Bot& bot, const std::stop_token& stop) {
    pthread_setname_np(pthread_self(), "chat bot");
    std::string problem;
    base::Backoff backoff(kFirstPause, kMaxPause);
    while (!stop.stop_requested()) {
        const auto begin = std::chrono::steady_clock::now();
        std::string failure;
        // An exception that left the thread's function would end the whole process.
        try {
            platform.Listen(bot, flow_, stop);
        } catch (const std::exception& error) {
            failure = error.what();
        }
        if (stop.stop_requested()) break;
        const auto pause = backoff.NextAfter(std::chrono::steady_clock::now() - begin);
        if (!failure.empty() && failure != problem)
            base::log::Error("[{}] the bot {} can't listen, trying again: {}", platform.key, bot.credentialId, failure);
        // The same failure in a row is logged once. A drop without an error empties this, so the
        // failure is logged anew afterwards.
        problem = failure;
        // A connection that has only dropped is there again at once.
        if (!failure.empty() && pause > kFirstPause)
            problems_.Note(platform.key, bot.id, failure, std::chrono::ceil<std::chrono::seconds>(pause));
        base::Sleep(pause, stop);
    }
}

}  // namespace chat
