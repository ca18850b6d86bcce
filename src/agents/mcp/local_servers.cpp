/*
 * Runs MCP servers as child processes and keeps them for later requests with the same key. Use
 * takes the session of a key, starts and initializes a process if there is none, lets the caller's
 * work talk to it through a Connection, and returns the session. The mutex guards the map and the
 * sessions' bookkeeping, while the process of a busy session belongs to the thread that took it
 * and is used without the lock. Tend looks after idle processes every second, and End closes the
 * sessions chosen by its callers.
 */
#include "agents/mcp/local_servers.h"

#include <fmt/format.h>

#include <algorithm>
#include <set>

#include "base/log/log.h"
#include "base/text/utf8.h"
#include "scripts/processes/line_process.h"
#include "scripts/runner.h"

namespace agents {
namespace {

using namespace std::chrono_literals;

// Counted from lastUse, which Return sets, so the time a request takes is not part of it.
constexpr auto kUnusedLimit = 30min;
constexpr auto kEndLimit = 2s;
constexpr auto kTendInterval = 1s;
constexpr int kMethodNotFound = -32601;

// Gives nothing for text that isn't JSON, and also for JSON that isn't an object, such as a bare
// number.
std::optional<json::Object> ParseMessage(std::string_view line) {
    try {
        json::Value value = json::Parse(base::ToUtf8(line));
        if (json::Object* const message = value.if_object()) return std::move(*message);
    } catch (const base::Error&) {
        // Programs also print what is no message.
    }
    return std::nullopt;
}

// Servers may ask back, but this client offers them nothing.
void AnswerRequest(scripts::LineProcess& process, const json::Object& message) {
    const json::Value* const id = message.if_contains("id");
    const json::Value* const method = message.if_contains("method");
    // A notification has no id and a late response has no method; neither gets an answer.
    if (!id || !method) return;
    json::Object answer{{"jsonrpc", "2.0"}, {"id", *id}};
    if (*method == "ping") answer["result"] = json::Object();
    else answer["error"] = json::Object{{"code", kMethodNotFound}, {"message", "Method not found"}};
    process.Send(json::Text(answer));
}

}  // namespace

// One turn with a server. After a failure it knows what has become of the process.
class LocalMcpServers::Connection final : public McpConnection {
public:
    // Fine: the process can take the next request. Died: it has ended, and Use may start it once
    // more. Unusable: it may still run, but an answer could be on its way that nobody awaits, so
    // it is dropped without another try.
    enum class State { Fine, Died, Unusable };

    Connection(Session& session, Clock::time_point deadline, std::stop_token stop)
        : session_(session), deadline_(deadline), stop_(std::move(stop)) {}

    McpAnswer Ask(std::string_view method, json::Object params) override {
        // Counted per session rather than per connection, so no id comes twice while the process
        // lives.
        const std::int64_t id = ++session_.lastId;
        // Until the answer has come, the next one would read what belongs to this request.
        state_ = State::Unusable;
        session_.process->Send(json::Text(McpRequest(id, method, std::move(params))));
        for (std::string line;;) {
            switch (session_.process->Receive(line, deadline_, stop_)) {
                case scripts::LineProcess::Outcome::Line: break;
                case scripts::LineProcess::Outcome::Stopped: base::ThrowInternal("the request was canceled");
                case scripts::LineProcess::Outcome::TimedOut: base::ThrowInternal("the server takes too long");
                case scripts::LineProcess::Outcome::Ended:
                    state_ = State::Died;
                    base::ThrowInternal("the server has ended: " + session_.process->HowEnded());
            }
            auto message = ParseMessage(line);
            if (!message) continue;
            const json::Value* const answered = message->if_contains("id");
            // The server's own requests may carry the same number as ours, so the id alone doesn't
            // decide. While 4 is awaited, a late response 3 is dropped and a ping is answered.
            if (!IsResponse(*message) || !answered || *answered != id) {
                AnswerRequest(*session_.process, *message);
                continue;
            }
            // An error response counts as well: it is a complete answer, and the process stays
            // usable.
            state_ = State::Fine;
            const json::Value* const result = message->if_contains("result");
            std::string text = result ? json::Text(*result) : "";
            return {.response = std::move(message), .text = std::move(text), .problem = {}};
        }
    }
    void Notify(std::string_view method) override { session_.process->Send(json::Text(McpRequest({}, method, {}))); }

    State state() const { return state_; }

private:
    Session& session_;
    const Clock::time_point deadline_;
    const std::stop_token stop_;
    State state_ = State::Fine;
};

// The works stay with the process beyond a request, so one person whose work has ended is enough
// to end it for everyone who shares the key.
bool LocalMcpServers::Session::HasServedFormerMember() const {
    return std::ranges::any_of(works, [](const auto& each) { return each.second->End().stop_requested(); });
}

LocalMcpServers::LocalMcpServers(scripts::Runner& runner, accounts::MembersAtWork& members_at_work)
    : runner_(runner), members_at_work_(members_at_work) {
    tending_.emplace("tend local MCP servers", kTendInterval, [this](const std::stop_token&) { Tend(); });
}

LocalMcpServers::~LocalMcpServers() {
    // Goes first, before the sessions that Tend works on are closed.
    tending_.reset();
    CloseAllStdioSessions();
}

void LocalMcpServers::Use(const McpUser& user, const StdioMCPSpec& spec, const Limits& limits, const Work& work) {
    Use(Key{user, spec}, limits, work);
}

void LocalMcpServers::UseOnce(const McpUser& user, const StdioMCPSpec& spec, const Limits& limits, const Work& work) {
    Key key{user, spec};
    {
        const std::lock_guard lock(mutex_);
        // The number sets this key apart from every other, so the process is shared with nobody.
        // Shared sessions have 0 here.
        key.once = ++last_once_;
    }
    // Needed on both ways out, because Return keeps a process that still works, and
    // ReleaseUnusedStdioSessions passes over such keys.
    const auto end = [&] { End([&](const Key& other, const Session&) { return other == key; }); };
    try {
        Use(key, limits, work);
    } catch (...) {
        end();
        throw;
    }
    end();
}

void LocalMcpServers::Use(const Key& key, const Limits& limits, const Work& work) {
    // One deadline covers the wait for the session, the handshake, the work and a repetition. Of
    // 30 s, a wait of 10 s leaves 20 s.
    const auto deadline = Clock::now() + limits.time;
    const auto place = Take(key, limits, deadline);
    Session& session = place->second;
    // Ends for its caller's reasons, or because the server is no longer wanted.
    std::stop_source stop;
    const auto request_stop = [&stop] { stop.request_stop(); };
    // A callback runs at once if the stop was requested before, so a caller who canceled during
    // Take is noticed, too.
    const std::stop_callback by_caller(limits.stop, request_stop);
    const std::stop_callback by_end(session.end.get_token(), request_stop);
    try {
        // `work` can run twice: when the process dies in the first round, a new one is started and
        // everything is done again. A second death is thrown to the caller.
        for (bool is_repeated = false;; is_repeated = true) {
            Connection connection(session, deadline, stop.get_token());
            try {
                if (!session.process) {
                    // Ids and served people belong to one process, so a new one begins without
                    // them.
                    session.lastId = 0;
                    session.works.clear();
                    session.process = std::make_unique<scripts::LineProcess>(runner_.Processes(), CommandFor(key));
                    try {
                        Initialize(connection);
                    } catch (const base::Error&) {
                        // The server has answered but the handshake failed. If the process stayed,
                        // the next use would take it for initialized. In the other states the
                        // outer handler drops it.
                        if (connection.state() == Connection::State::Fine) session.process.reset();
                        throw;
                    }
                }
                // One that has ended stays: the process ends for it, also when that person was let in again.
                if (!limits.asker.empty() && !session.works.contains(limits.asker))
                    session.works[limits.asker] = members_at_work_.Begin(key.user.project, limits.asker);
                work(connection);
                break;
            } catch (const base::Error& error) {
                if (connection.state() != Connection::State::Fine) session.process.reset();
                // An error that `work` throws while the connection is Fine goes to the caller, and
                // the process is kept.
                if (connection.state() != Connection::State::Died || is_repeated) throw;
                base::log::Warning("[mcp] {} is started again: {}", key.spec.command, error.what());
            }
        }
    } catch (...) {
        // Without this the session would stay busy, and later requests for the key would wait in
        // vain until their deadlines.
        Return(place);
        throw;
    }
    Return(place);
}

// Marks the session as busy for the caller, who must give it back with Return. The iterator stays
// valid meanwhile, since only sessions that are neither busy nor waited for are erased.
LocalMcpServers::Sessions::iterator LocalMcpServers::Take(const Key& key, const Limits& limits,
                                                          Clock::time_point deadline) {
    std::unique_lock lock(mutex_);
    if (is_closed_) base::ThrowInternal("the server is shutting down");
    const auto place = sessions_.try_emplace(key).first;
    Session& session = place->second;
    // Keeps others from erasing the entry while the wait below releases the lock.
    ++session.waiting;
    const bool is_free = changed_.wait_until(lock, limits.stop, deadline, [&] { return !session.isBusy; });
    --session.waiting;
    // It may have been closed during the wait, so this is asked again.
    if (is_free && !is_closed_) {
        session.isBusy = true;
        // A stop source can't be reset. With the old one, a stop meant for the former user would
        // also cancel this one.
        session.end = std::stop_source();
        session.hold = limits.hold;
        return place;
    }
    // Return leaves an entry without a process to those who wait. The last of them to give up
    // removes it.
    if (!session.isBusy && session.waiting == 0 && !session.process) sessions_.erase(place);
    base::ThrowInternal(is_closed_                     ? "the server is shutting down"
                        : limits.stop.stop_requested() ? "the request was canceled"
                                                       : "the server is busy with other requests");
}

void LocalMcpServers::Return(Sessions::iterator place) {
    std::unique_lock lock(mutex_);
    Session& session = place->second;
    // End only signals a busy session; its process is ended here by the one who used it. isBusy is
    // still true while the lock is released, so nobody can take the session in between.
    if (session.process && (session.end.stop_requested() || session.HasServedFormerMember())) {
        lock.unlock();
        session.process.reset();
        lock.lock();
    }
    session.isBusy = false;
    session.lastUse = Clock::now();
    // `session` must not be touched after this, as it may be gone.
    if (!session.process && session.waiting == 0) sessions_.erase(place);
    // All sessions share this condition variable, as does End, so waking just one could reach
    // somebody who waits for another key.
    changed_.notify_all();
}

scripts::Command LocalMcpServers::CommandFor(const Key& key) {
    std::vector<std::string> arguments{key.spec.command};
    arguments.insert(arguments.end(), key.spec.args.begin(), key.spec.args.end());
    const McpUser& user = key.user;
    scripts::Command command = runner_.CommandFor(user.project, arguments);
    if (!user.user.empty()) {
        // Kept from the project's own command, because the member's command replaces it, folder
        // included.
        const std::filesystem::path start = command.folder;
        command = runner_.CommandForMember({.project = user.project,
                                            .user = user.user,
                                            .folder = user.folder,
                                            .reach = scripts::Member::Reach::ReadingProject,
                                            .closedFiles = user.closedFiles,
                                            .purpose = "mcp"},
                                           std::move(arguments));
        // Nor may it find anything of the member's: a file there could take the program's place, and read its
        // variables.
        command.folder = start;
    }
    // A path is meant as seen from where the program starts.
    std::string& program = command.arguments.front();
    // "tools/server" is joined to the folder, "server" stays a bare name, and "/opt/server" stays
    // as it is, since an absolute path replaces what stands before it.
    if (program.find('/') != std::string::npos) program = std::filesystem::path(command.folder) / program;
    // Done last, so the entry's variables win over those of the same name from the runner.
    for (const auto& [name, value] : key.spec.env) command.variables[name] = value;
    return command;
}

// `chosen` is called with the mutex held, so it must not call anything that locks it. Idle
// processes are ended here, and busy ones are asked to stop.
void LocalMcpServers::End(const std::function<bool(const Key&, const Session&)>& chosen) {
    // One deadline for all: ten processes get two seconds together, not two each.
    const auto deadline = Clock::now() + kEndLimit;
    std::vector<std::unique_ptr<scripts::LineProcess>> ending;
    std::vector<state::LockHandle> holds;  // until they have ended
    std::vector<Key> busy;
    std::unique_lock lock(mutex_);
    for (auto place = sessions_.begin(); place != sessions_.end();) {
        auto& [key, session] = *place;
        const bool is_chosen = chosen(key, session);
        if (is_chosen && session.isBusy) {
            session.end.request_stop();
            busy.push_back(key);
        } else if (is_chosen && session.process) {
            ending.push_back(std::move(session.process));
            holds.push_back(std::move(session.hold));
        }
        // An entry that somebody waits for stays without a process, and the next user starts a new
        // one.
        if (is_chosen && !session.isBusy && session.waiting == 0) place = sessions_.erase(place);
        else ++place;
    }
    lock.unlock();
    // All inputs are closed before the first wait, so that the processes can finish side by side.
    for (const auto& process : ending) process->CloseInput();
    for (const auto& process : ending) process->AwaitEnd(deadline);
    // Destroys the processes while the lock is free and before the holds, which would otherwise go
    // first at the end of the function.
    ending.clear();
    lock.lock();
    // Who uses one notices the stop and ends it.
    changed_.wait_until(lock, deadline, [&] {
        return std::ranges::none_of(busy, [&](const Key& key) {
            // Looked up again, as the entry may have been erased. If somebody else has taken it
            // since, its stop source is new and it isn't waited for.
            const auto place = sessions_.find(key);
            return place != sessions_.end() && place->second.isBusy && place->second.end.stop_requested();
        });
    });
}

void LocalMcpServers::ReleaseUnusedStdioSessions(const std::string& project, const std::vector<StdioMCPSpec>& wanted) {
    End([&](const Key& key, const Session&) {
        // Sessions of UseOnce are spared, since their caller ends them.
        return key.user.project == project && key.once == 0 && std::ranges::find(wanted, key.spec) == wanted.end();
    });
}

std::vector<std::string> LocalMcpServers::Projects() {
    std::set<std::string> projects;
    const std::lock_guard lock(mutex_);
    for (const auto& [key, session] : sessions_) projects.insert(key.user.project);
    return {projects.begin(), projects.end()};
}

void LocalMcpServers::CloseAllStdioSessions() {
    {
        const std::lock_guard lock(mutex_);
        // Must be set before End runs, or a new request could start a process behind its back.
        // Those who still wait are refused by Take when their turn comes.
        is_closed_ = true;
        changed_.notify_all();
    }
    End([](const Key&, const Session&) { return true; });
}

// While nobody uses them, servers still print, ask and die.
void LocalMcpServers::Tend() {
    {
        // Held for the whole round, so nobody can take a session while its output is read here.
        const std::lock_guard lock(mutex_);
        for (auto& [key, session] : sessions_) {
            if (session.isBusy || !session.process) continue;
            try {
                // A server that prints without pause would otherwise keep the lock. The time is
                // checked after each line, so at least one is read.
                const auto deadline = Clock::now() + 10ms;
                while (const auto line = session.process->ReceiveNow()) {
                    if (const auto message = ParseMessage(*line)) AnswerRequest(*session.process, *message);
                    if (Clock::now() > deadline) break;
                }
            } catch (const base::Error& error) {
                base::log::Warning("[mcp] {}: {}", key.spec.command, error.what());
                // The entry stays for now; the choice below picks it because it has no process.
                session.process.reset();
            }
        }
    }
    // Runs after the block above has released the mutex, which End locks itself.
    End([](const Key& key, const Session& session) {
        // Comes first because a stopped hold also ends busy sessions and those of UseOnce.
        if (session.hold && session.hold->StopToken().stop_requested()) return true;
        // A busy one may end with its request.
        if (key.once != 0 || session.isBusy) return false;
        return !session.process || session.process->HasEnded() || Clock::now() - session.lastUse > kUnusedLimit ||
               session.HasServedFormerMember();
    });
}

}  // namespace agents
