/*
 * Ends the work of people in a project once they may no longer do it. Begin lists the work of this
 * process, and CheckHere compares each listed member with the database and requests a stop where
 * the right is gone. Recheck publishes a message, whose subscribers run the same check on their
 * worker thread.
 */
#include "accounts/projects/members_at_work.h"

#include "accounts/projects/projects.h"

namespace accounts {
namespace {

const std::string kChannel = "members_at_work";

}  // namespace

// The subscription is the last member, so its callbacks find the workers constructed, and it is
// destroyed before them.
MembersAtWork::MembersAtWork(Projects& projects, state::Broadcast& broadcast)
    : projects_(projects),
      broadcast_(broadcast),
      workers_("members at work", 1),
      changes_(broadcast.Subscribe(
          kChannel, [this](const std::string&) { CheckSoon(); }, [this] { CheckSoon(); })) {}

std::shared_ptr<const MembersAtWork::Work> MembersAtWork::Begin(const std::string& project, const std::string& user) {
    const auto work = std::make_shared<Work>();
    const auto member = projects_.GetActiveMember(project, user);
    if (!member) {
        work->end_.request_stop();
        return work;
    }
    work->member_ = *member;
    const std::lock_guard lock(mutex_);
    // The list holds weak pointers only, so work that its holder has dropped is cleared out here,
    // whenever new work begins.
    std::erase_if(works_, [](const auto& each) { return each.expired(); });
    works_.push_back(work);
    return work;
}

void MembersAtWork::Recheck() { broadcast_.Publish(kChannel, {}); }

void MembersAtWork::CheckSoon() {
    // The database is read on the worker, not on the thread that delivers the message.
    workers_.Post([this] { CheckHere(); });
}

void MembersAtWork::CheckHere(std::string_view user) {
    std::vector<std::shared_ptr<Work>> works;
    {
        const std::lock_guard lock(mutex_);
        for (const auto& each : works_)
            if (auto work = each.lock(); work && (user.empty() || work->member_.member == user))
                works.push_back(std::move(work));
    }
    // Outside the mutex, since a stop runs the callbacks of whoever works.
    for (const auto& work : works) {
        const auto member = projects_.GetActiveMember(work->member_.projectUuid, work->member_.member);
        // Who was let in again, or has got the name since, begins anew.
        if (!member || member->id != work->member_.id) work->end_.request_stop();
    }
}

}  // namespace accounts
