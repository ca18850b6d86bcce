#pragma once

#include <condition_variable>
#include <map>
#include <memory>
#include <mutex>
#include <span>
#include <string>
#include <vector>

#include "accounts/data_owners.h"
#include "config/settings.h"
#include "storage/database.h"
#include "triggers/daemons/daemon.h"
#include "workflows/binding.h"

namespace triggers {

// Keeps the scripts of daemon workflows running while these are on: so many copies of each as its node wants, and each
// anew after a failure. One that ends without a failure is done until the workflow is switched on again.
class Daemons final : public workflows::Binding, public accounts::DataOwner {
public:
    Daemons(storage::Databases& databases, scripts::Runner& runner, const config::CmdFlag& settings);
    ~Daemons() override;

    // Makes the processes follow the rows until `stop`, and then ends them. Only one process of the server does that.
    void Run(const std::stop_token& stop);

    void Check(workflows::Change& change) override;
    void Write(storage::Connection& connection, const workflows::Change& change) override;
    void Follow(const workflows::Change& change) override;
    void ForgetElsewhere(const std::string& project, std::span<const accounts::OldRun> runs) override;

private:
    class Copy;
    using Copies = std::map<std::int64_t, std::unique_ptr<Copy>>;

    void FollowRows(Copies& copies);
    std::unique_ptr<Copy> Start(const Daemon& row);
    void Record(const Daemon& row, Copy& copy);
    void Request();

    storage::Databases& databases_;
    scripts::Runner& runner_;
    const config::CmdFlag& settings_;
    std::mutex mutex_;
    std::condition_variable_any requested_;
    bool is_requested_ = false;
};

// A daemon workflow with the rows of its copies.
struct DaemonWorkflow {
    workflows::Workflow workflow;
    std::vector<Daemon> copies;
};
// Those that the user has made, in any project, and all of the projects that belong to the user: enabled ones first,
// then the newest.
std::vector<DaemonWorkflow> GetDaemonWorkflowList(storage::Databases& databases, std::string_view user);
// The copies that run on this machine.
std::vector<Daemon> GetRunningDaemonListByIp(storage::Databases& databases, std::string_view ip);
// With what a script of the workflow has failed that will start again; "" when none has.
std::string GetDaemonProblem(storage::Databases& databases, std::int64_t workflow_id);
// Whether the row's process was alive within the last two minutes.
bool IsRunning(const Daemon& row);

}  // namespace triggers
