#pragma once

#include <filesystem>
#include <memory>
#include <optional>
#include <vector>

#include "accounts/accounts.h"
#include "agents/bundle.h"
#include "ai/bundle.h"
#include "chat/bundle.h"
#include "config/catalogues.h"
#include "config/settings.h"
#include "engine/engine.h"
#include "engine/factory.h"
#include "http/client/client.h"
#include "runs/bundle.h"
#include "scripts/bundle.h"
#include "server/databases.h"
#include "server/project_rows.h"
#include "state/bundle.h"
#include "state/duty.h"
#include "storage/database.h"
#include "triggers/bundle.h"
#include "versions/upgrade.h"
#include "workflows/bundle.h"
#include "workspace/bundle.h"

namespace server {

// Every subject of the server but HTTP, for the program, tests and benches alike. The members are built in this order
// and end in reverse. No run moves before `Start`, so until then a test can put in its own driver or observer
// (`runs.live`) and more kinds of nodes (`factory`).
struct Assembly {
    // Prepares the schema, or throws DatabaseFailure. `folder` is the server's; scripts can read neither it nor the
    // `secret_files`. The settings must outlive this object.
    Assembly(const config::CmdFlag& settings, std::unique_ptr<storage::Databases> databases,
             const std::filesystem::path& folder, const std::vector<std::filesystem::path>& secret_files = {});
    ~Assembly();

    // Resumes the open runs and starts the schedules and the periodic jobs.
    void Start();

    const config::Catalogues catalogues;
    const std::unique_ptr<storage::Databases> databases;
    const std::unique_ptr<state::Bundle> state;
    http::Client client;
    accounts::Accounts accounts;
    versions::Upgrade upgrade;
    scripts::Bundle scripts;
    workflows::Bundle workflows;
    runs::Bundle runs;
    triggers::Bundle triggers;
    workspace::Bundle workspace;
    ai::Bundle ai;
    agents::Bundle agents;
    chat::Bundle chat;
    engine::Factory factory;
    engine::StandardEngine engine;

private:
    const config::CmdFlag& settings_;
    ProjectRows project_rows_;
    std::optional<state::Duty> forgetting_;
};

}  // namespace server
