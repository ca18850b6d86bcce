/*
 * Builds the services that a run needs on a test database, connects them and starts them, so that
 * tests can run whole workflows. The constructor prepares the tables, registers the nodes and ties
 * the engine, the archive and the closings to the runs before it recovers earlier ones. Tests work
 * with the public members and wait for a run's end through closings.
 */
#pragma once

#include <condition_variable>
#include <map>
#include <memory>
#include <mutex>
#include <string>

#include "accounts/credentials/credentials.h"
#include "accounts/languages.h"
#include "accounts/projects/env_vars.h"
#include "accounts/schema.h"
#include "config/catalogues.h"
#include "config/settings.h"
#include "engine/engine.h"
#include "http/client.h"
#include "nodes/nodes.h"
#include "runs/history/archive.h"
#include "runs/live/document.h"
#include "runs/live/local_variables.h"
#include "runs/live/runs.h"
#include "runs/live/seen_data.h"
#include "runs/schema.h"
#include "scripts/runner.h"
#include "scripts/schema.h"
#include "storage/test_database.h"
#include "workflows/schema.h"
#include "workflows/workflows.h"
#include "workspace/schema.h"
#include "workspace/snippets.h"

namespace nodes {

// Everything that runs need, as the server builds it. May be taken down and built again on the same database, as a
// restart would.
class TestServices {
public:
    explicit TestServices(const storage::TestDatabase& home, const config::CmdFlag& flag = {})
        : TestServices(home.Folder(), home.Open(), flag) {}
    TestServices(std::filesystem::path folder, std::unique_ptr<storage::Database> database,
                 const config::CmdFlag& flag = {})
        : flag_(flag), folder_(std::move(folder)), databases_(std::move(database)) {
        // The members are already built at this point, so none of their constructors may count on
        // these calls.
        databases_.Main().Prepare(accounts::Tables());
        databases_.Main().Prepare(workflows::Tables());
        databases_.Main().Prepare(runs::Tables());
        databases_.Main().Prepare(scripts::Tables());
        databases_.Main().Prepare(workspace::Tables());
        AddNodes(factory_, {runs, seen_data_, variables, workflows, languages_, texts_, flag_, environment_,
                            credentials, client_, scripts_, snippets});
        runs.SetDriver(engine);
        archive.Watch(runs);
        runs.Observe(closings);
        // Comes after the driver and the observers are set, so that a run which is taken up or
        // closed during recovery finds them in place.
        runs.Recover();
        archive.Start(true);
    }

    // Counts how often each run was closed.
    struct Closings final : runs::Observer {
        // Wakes all who wait, as each may be waiting for another run.
        void Closed(runs::Run& run) override {
            const std::lock_guard lock(mutex);
            ++times[run.Uid()];
            changed.notify_all();
        }
        // Returns true at once if the run was closed earlier, and false when the time is up.
        // Counts are never cleared, so a second wait for the same run doesn't wait for a second
        // closing.
        bool WaitFor(const std::string& uid, std::chrono::milliseconds timeout = std::chrono::seconds(20)) {
            std::unique_lock lock(mutex);
            return changed.wait_for(lock, timeout, [&] { return times.contains(uid); });
        }

        std::mutex mutex;
        std::condition_variable changed;
        std::map<std::string, int> times;
    };

private:
    // Members are built from top to bottom and destroyed in reverse, and many take references to
    // earlier ones. That is why private and public sections alternate: moved further up, a member
    // could get a reference to something not yet built. The flag is a copy, so the caller's may
    // go.
    const config::CmdFlag flag_;
    const std::filesystem::path folder_;
    storage::Databases databases_;
    std::unique_ptr<state::Cache> cache_ = state::MemoryCache();
    std::unique_ptr<state::Locks> locks_ = state::MemoryLocks();
    accounts::EnvVars environment_{databases_, *cache_};
    accounts::Languages languages_{databases_, *cache_};
    config::Catalogues texts_;
    http::Client client_;
    scripts::Runner scripts_{databases_, flag_, folder_};
    workspace::SnippetUses snippet_uses_{databases_};

public:
    accounts::Credentials credentials{databases_, flag_};
    workspace::Snippets snippets{databases_, snippet_uses_, folder_};
    workflows::NodeTypes types{NodeTypeFiles()};
    workflows::Workflows workflows{databases_};
    workflows::Definitions definitions{workflows, types};
    runs::LocalVariables variables{databases_};
    Closings closings;
    runs::Archive archive{databases_, definitions};
    runs::Runs runs{databases_, workflows, definitions, flag_};

private:
    runs::SeenData seen_data_{databases_};
    engine::Factory factory_{false};

public:
    // Stands last, so it is destroyed first, while the runs, factory and locks it refers to still
    // exist.
    engine::StandardEngine engine{runs, factory_, environment_, *locks_, flag_};
};

}  // namespace nodes
