#pragma once

#include <memory>
#include <mutex>
#include <stop_token>
#include <string>
#include <string_view>
#include <vector>

#include "accounts/projects/project.h"
#include "base/workers.h"
#include "state/broadcast.h"

namespace accounts {

class Projects;

// What people have at work in a project, such as agents with their commands. It ends as soon as they may not work there
// any more: they have been removed, or their account was disabled or deleted. Workflows are no such work.
class MembersAtWork {
public:
    MembersAtWork(Projects& projects, state::Broadcast& broadcast);

    class Work {
    public:
        // Requested, on any thread, when the work has to end.
        std::stop_token End() const { return end_.get_token(); }

    private:
        friend class MembersAtWork;

        ProjectMember member_;
        std::stop_source end_;
    };
    // Keep it for as long as the work lasts. Who may not work there gets one that has already ended.
    std::shared_ptr<const Work> Begin(const std::string& project, const std::string& user);

    // Call after somebody may have lost the right to work: every process looks at all that goes on in it.
    void Recheck();
    // Looks at what goes on in this process, of one person or ("") of all. Throws Error when the database can't tell.
    void CheckHere(std::string_view user = {});

private:
    void CheckSoon();

    Projects& projects_;
    state::Broadcast& broadcast_;
    std::mutex mutex_;
    std::vector<std::weak_ptr<Work>> works_;
    base::Workers workers_;
    const state::Subscription changes_;
};

}  // namespace accounts
