/*
 * Lets a session have one run at a time, by a lock named after the session, and lets others reach
 * that run. Begin() waits for the lock and notes the run in runs_, which doesn't keep it alive;
 * the lock belongs to the run. A request to stop or to read the draft goes to the lock's holder,
 * which looks up the run in its own runs_ and answers.
 */
#include "agents/sessions/session_runs.h"

#include "base/json/json.h"
#include "base/log/log.h"

namespace agents {
namespace {

using namespace std::chrono_literals;

constexpr auto kStopLimit = 5s;
const std::string kStopTopic = "agent_session_stop";
constexpr auto kDraftLimit = 2s;
const std::string kDraftTopic = "agent_session_draft";

std::string LockOf(const std::string& session) { return "agent_session#" + session; }

}  // namespace

// Both handlers reach mutex_ and runs_ through `this`, so these must exist before the first Serve
// and for as long as it serves.
SessionRuns::SessionRuns(state::Locks& locks, state::Asks& asks)
    : locks_(locks),
      asks_(asks),
      serving_stops_(asks.Serve(kStopTopic,
                                [this](const std::string& session) {
                                    StopHere(session);
                                    return std::string();
                                })),
      serving_drafts_(asks.Serve(kDraftTopic, [this](const std::string& session) {
          const auto run = RunHere(session);
          // An empty answer says that no run is here, and ReadDraft passes it on as nullopt.
          return run ? json::Text(json::ToValue(run->draft.Read())) : std::string();
      })) {}

void SessionRuns::Run::End(StopCause why) {
    // The first cause stays: if a person stops the run and its lock is lost after that, it is
    // still Person. It is set before the request, so that whoever the stop wakes can read it.
    if (!stop_.stop_requested()) why_ = why;
    stop_.request_stop();
}

void SessionRuns::Run::EndWith(StopWith& place, std::stop_token other, StopCause why) {
    // The callback keeps `this`, so a Run must not be moved once this was called.
    place.emplace(std::move(other), [this, why] { End(why); });
}

std::shared_ptr<SessionRuns::Run> SessionRuns::Begin(const std::string& session, const std::stop_token& right_ends) {
    auto run = std::make_shared<Run>();
    // These two are tied before the wait, so that the server's end or a lost right breaks it off.
    // The lock's own token can only follow once there is a lock.
    run->EndWith(run->server_ends_, end_.get_token(), StopCause::ServerEnd);
    run->EndWith(run->right_ends_, right_ends, StopCause::LostRight);
    run->lock_ = locks_.WaitForLock(LockOf(session), run->Stop());
    if (!run->lock_) return nullptr;
    run->EndWith(run->lock_ends_, run->lock_->StopToken(), StopCause::LostHold);
    const std::lock_guard lock(mutex_);
    // Ended runs are swept out at each start, or the map would grow with every session.
    std::erase_if(runs_, [](const auto& each) { return each.second.expired(); });
    runs_[session] = run;
    return run;
}

bool SessionRuns::IsSessionRunning(const std::string& session) { return locks_.HolderOf(LockOf(session)).has_value(); }

void SessionRuns::AwaitEnd(const std::string& session) {
    // The lock is wanted only for the waiting and isn't kept, so the session is free again
    // afterwards.
    if (IsSessionRunning(session)) locks_.LockOrThrow(LockOf(session));
}

state::LockHandle SessionRuns::TryLock(const std::string& session) { return locks_.TryLock(LockOf(session)); }

void SessionRuns::RequestSessionStop(const std::string& session) {
    asks_.AskHolder(locks_, LockOf(session), kStopTopic, session, kStopLimit,
                    [session](std::exception_ptr failure, const std::string&) {
                        // Having nothing to stop is an ordinary outcome, so the caller isn't told
                        // and the log gets only an Info.
                        if (failure) base::log::Info("the session {} has no run to stop", session);
                    });
}

void SessionRuns::ReadDraft(const std::string& session, std::function<void(std::optional<Draft::Content>)> take) {
    asks_.AskHolder(locks_, LockOf(session), kDraftTopic, session, kDraftLimit,
                    [take = std::move(take)](std::exception_ptr failure, const std::string& answer) {
                        // A run that has just ended has none, and one that can't be asked is seen by its rows.
                        if (failure || answer.empty()) return take(std::nullopt);
                        take(json::To<Draft::Content>(json::Parse(answer)));
                    });
}

std::shared_ptr<SessionRuns::Run> SessionRuns::RunHere(const std::string& session) {
    const std::lock_guard lock(mutex_);
    const auto found = runs_.find(session);
    // The caller gets a share of the run, which keeps it alive after the mutex is released.
    return found == runs_.end() ? nullptr : found->second.lock();
}

void SessionRuns::StopHere(const std::string& session) {
    // RunHere has released mutex_ by now, which matters because request_stop runs the callbacks
    // tied to the token on this very thread.
    if (const std::shared_ptr<Run> run = RunHere(session)) run->End(StopCause::Person);
}

}  // namespace agents
