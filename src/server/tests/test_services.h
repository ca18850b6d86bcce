#pragma once

#include <condition_variable>
#include <functional>
#include <map>
#include <memory>
#include <mutex>
#include <string>

#include "runs/live/document.h"
#include "runs/runs.h"
#include "scripts/test_interpreter.h"
#include "server/assembly.h"
#include "storage/test_database.h"
#include "workflows/workflows.h"

namespace server {

// Counts how often each run was closed.
struct Closings final : runs::Observer {
    void Closed(runs::Run& run) override {
        const std::lock_guard lock(mutex);
        ++times[run.Uid()];
        changed.notify_all();
    }
    bool WaitFor(const std::string& uid, std::chrono::milliseconds timeout = std::chrono::seconds(20)) {
        std::unique_lock lock(mutex);
        return changed.wait_for(lock, timeout, [&] { return times.contains(uid); });
    }

    std::mutex mutex;
    std::condition_variable changed;
    std::map<std::string, int> times;
};

// The server's assembly, started on a test database. May be taken down and built again on the same one, as a restart
// would.
struct TestServices {
    // Puts in a driver, observers or kinds of nodes, which must outlive the services.
    using BeforeStart = std::function<void(Assembly&)>;

    explicit TestServices(const storage::TestDatabase& home, const config::CmdFlag& flag = {},
                          const BeforeStart& before_start = {})
        : TestServices(home.Folder(), home.Open(), flag, before_start) {}
    TestServices(const std::filesystem::path& folder, std::unique_ptr<storage::Database> database,
                 const config::CmdFlag& flag = {}, const BeforeStart& before_start = {})
        : settings(flag), assembly(settings, std::make_unique<storage::Databases>(std::move(database)), folder) {
        runs.Owned().Observe(closings);
        if (before_start) before_start(assembly);
        assembly.Start();
    }

    const config::CmdFlag settings;
    Closings closings;
    Assembly assembly;

    // Short names for what nearly every test uses.
    runs::Runs& runs = assembly.runs.live;
    workflows::Workflows& workflows = assembly.workflows.store;
    const workflows::NodeTypes& types = assembly.workflows.types;
};

// What starts a run of a document that isn't stored.
inline runs::StartRequest StartOf(const workflows::WorkflowData& document, std::string_view engine,
                                  std::string data = {}) {
    return {.workflow = {.name = document.name,
                         .project = "p",
                         .engine = std::string(engine),
                         .document = json::Text(json::ToValue(document))},
            .data = std::move(data)};
}

}  // namespace server
