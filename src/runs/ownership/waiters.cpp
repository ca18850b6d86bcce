#include "runs/ownership/waiters.h"

#include "runs/saving/run_rows.h"
#include "runs/saving/run_writer.h"
#include "workflows/relations.h"

namespace runs {
namespace {

constexpr std::chrono::milliseconds kPollInterval{100};
// How long it is looked whether a run elsewhere has answered, before it is stopped.
constexpr std::chrono::milliseconds kFirstLook{300};
// The extra time in which the caller of a run may hear how it has ended elsewhere.
constexpr std::chrono::seconds kLastLook{1};
// The same for one that was told to stop, while its owner may be saving its end.
constexpr std::chrono::seconds kLastSave{5};
const std::string kChannel = "run_end";

// Whether a stop has kept a run from giving its answer. It may have ended by itself before, or set the answer.
bool IsCutOff(const Result& result) {
    return (result.status == Status::Stop || result.status == Status::Stopping) && result.output.empty();
}

}  // namespace

Waiters::Waiters(storage::Databases& databases, const workflows::NodeTypes& types, state::Broadcast& broadcast,
                 Background& background, SignalSender& sender)
    : databases_(databases), types_(types), broadcast_(broadcast), background_(background), sender_(sender) {
    ends_ = broadcast.Subscribe(kChannel, [this](const std::string& uid) { OnAnnounced(uid); });
    poll_.emplace("poll awaited runs", kPollInterval, [this](std::stop_token) { LookAtAll(); });
}

void Waiters::Stop() {
    ends_.reset();
    poll_.reset();
}

void Waiters::Answer(Run& run) {
    std::unique_lock lock(run.mutex);
    const bool is_late = run.caller.Now() == CallerState::Is::Late;
    const std::chrono::milliseconds timeout = run.caller.GetPatience().withModel;
    const ResultHandler answer = run.caller.Answer();
    if (!answer && IsEmpty()) return;
    Result result = run.CurrentResult();
    lock.unlock();
    Tell(result);
    if (is_late && IsCutOff(result)) {
        result.is = Result::Is::Late;
        result.timeout = timeout;
    }
    if (answer) answer(std::move(result));
}

void Waiters::AnswerCaller(Run& run, Result result) {
    std::unique_lock lock(run.mutex);
    const ResultHandler answer = run.caller.Answer();
    lock.unlock();
    if (answer) answer(std::move(result));
}

void Waiters::FollowElsewhere(Run& run) {
    std::unique_lock lock(run.mutex);
    const base::SteadyTime deadline = run.caller.Deadline();
    const Patience patience = run.caller.GetPatience();
    const ResultHandler answer = run.caller.MoveElsewhere();
    lock.unlock();
    if (!answer) return;
    const auto hear = [this, answer, deadline, patience, run = run.shared_from_this()](Result result) {
        if (!result.IsLate()) return answer(std::move(result));
        const std::chrono::milliseconds timeout = AsksModel(*run) ? patience.withModel : patience.usual;
        AwaitAnswer({.project = run->Record().project,
                     .uid = run->Uid(),
                     .answer = answer,
                     .timeout = timeout,
                     .deadline = deadline + (timeout - patience.usual)});
    };
    Add(run.Record().project, run.Uid(), deadline, hear);
}

bool Waiters::AsksModel(const Run& run) const {
    try {
        return workflows::AsksModel(databases_, types_, run.Record().project, run.Definition().Document());
    } catch (const storage::Unavailable&) {
        return true;  // nobody can tell, and what the model has done would be lost
    }
}

void Waiters::AwaitAnswer(const Distant& caller) {
    const auto hear = [this, caller](Result result) {
        if (result.IsLate()) StopElsewhere(caller);
        else caller.answer(std::move(result));
    };
    Add(caller.project, caller.uid, std::max(caller.deadline, base::SteadyNow() + kFirstLook), hear, Takes::Answer);
}

void Waiters::StopElsewhere(const Distant& caller) {
    const auto look_again = [this, caller](bool is_stopped) {
        const auto hear = [caller, is_stopped](Result result) {
            if (result.IsLate() && !is_stopped) return caller.answer(Result::Unclear(result.uid));
            if (IsCutOff(result)) result.is = Result::Is::Late;
            result.timeout = caller.timeout;
            caller.answer(std::move(result));
        };
        Add(caller.project, caller.uid, base::SteadyNow() + (is_stopped ? kLastSave : kLastLook), hear, Takes::Answer);
    };
    const auto hear = [caller, look_again](const std::optional<OpenRun>& told) {
        // Where nobody has the run, nothing more comes of it. Its owner may have ended it before he hears of the stop.
        // And a run that can't be stopped has ended by now, or was never stored.
        if (told && told->owner == 0)
            caller.answer(
                {.uid = caller.uid, .status = Status::Doing, .is = Result::Is::Late, .timeout = caller.timeout});
        else look_again(told.has_value());
    };
    sender_.SendUntilDone({.project = caller.project,
                           .uid = caller.uid,
                           .kind = std::string(RunSignal::kStop),
                           .data = std::string(RunSignal::kCallerLeft)},
                          hear);
}

void Waiters::Add(const std::string& project, const std::string& uid, base::SteadyTime deadline, ResultHandler answer,
                  Takes takes) {
    const std::lock_guard lock(mutex_);
    const Key key(uid, ++added_);
    if (rest_) deadline = std::min(deadline, base::SteadyNow() + *rest_);
    const auto timer = background_.At(deadline, [this, key] { background_.Later([this, key] { OnDeadline(key); }); });
    waiters_.emplace(key, Waiter{project, std::move(answer), takes, timer});
    ++count_;
}

void Waiters::Tell(const Result& result) {
    if (IsEmpty()) return;
    std::vector<Waiter> told;
    {
        const std::lock_guard lock(mutex_);
        auto place = waiters_.lower_bound({result.uid, 0});
        while (place != waiters_.end() && place->first.first == result.uid) {
            const bool is_told = Concerns(result, place->second);
            if (is_told) told.push_back(std::move(place->second));
            place = is_told ? waiters_.erase(place) : std::next(place);
        }
        count_ -= told.size();
    }
    for (const Waiter& waiter : told) {
        background_.Cancel(waiter.timer);
        waiter.answer(result);
    }
}

// A run that goes on has an answer for nobody who may still hear of its end.
bool Waiters::Concerns(const Result& result, const Waiter& waiter) {
    return waiter.takes == Takes::Answer || IsFinal(result.status) || result.status == Status::Stopping;
}

bool Waiters::IsAwaited(const Result& result) {
    const std::lock_guard lock(mutex_);
    for (auto place = waiters_.lower_bound({result.uid, 0});
         place != waiters_.end() && place->first.first == result.uid; ++place)
        if (Concerns(result, place->second)) return true;
    return false;
}

void Waiters::Announce(const std::string& uid) { broadcast_.Publish(kChannel, uid); }

void Waiters::OnDeadline(const Key& key) {
    std::unique_lock lock(mutex_);
    const auto waiter = waiters_.extract(key);
    if (!waiter) return;
    --count_;
    const bool server_ends = rest_.has_value();
    lock.unlock();
    if (server_ends) waiter.mapped().answer(Result::GoesOn(key.first));
    else waiter.mapped().answer({.uid = key.first, .status = Status::Doing, .is = Result::Is::Late});
}

void Waiters::LimitWaits(std::chrono::milliseconds rest) {
    const std::lock_guard lock(mutex_);
    rest_ = rest;
    for (const auto& [key, waiter] : waiters_)
        background_.At(base::SteadyNow() + rest,
                       [this, key = key] { background_.Later([this, key] { OnDeadline(key); }); });
}

void Waiters::OnAnnounced(const std::string& uid) {
    if (IsEmpty()) return;
    const std::lock_guard lock(mutex_);
    const auto place = waiters_.lower_bound({uid, 0});
    if (place == waiters_.end() || place->first.first != uid) return;
    background_.Later([this, project = place->second.project, uid] { LookAt(project, {uid}); });
}

void Waiters::LookAtAll() {
    if (IsEmpty()) return;
    std::map<std::string, std::vector<std::string>> by_project;
    {
        const std::lock_guard lock(mutex_);
        for (const auto& [key, waiter] : waiters_) by_project[waiter.project].push_back(key.first);
    }
    for (const auto& [project, uids] : by_project) LookAt(project, uids);
}

void Waiters::LookAt(const std::string& project, const std::vector<std::string>& uids) {
    try {
        storage::Database& database = databases_.OfProject(project);
        const auto read = [&](storage::Connection& connection) { return ReadResults(connection, project, uids); };
        std::vector<Result> results = database.Read(read);
        std::erase_if(results, [this](const Result& result) { return !IsAwaited(result); });
        // SQLite shows what is committed a moment before it is on the disk. A write waits for all that came before.
        if (!results.empty()) database.Write([](storage::Connection&) {}, kRunIsolation);
        for (const Result& result : results) Tell(result);
    } catch (const storage::Unavailable&) {
        // The next poll comes soon, and the deadline fires in any case.
    }
}

}  // namespace runs
