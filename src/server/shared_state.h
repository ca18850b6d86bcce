#pragma once

#include <filesystem>
#include <memory>

#include "config/settings.h"
#include "state/bundle.h"

namespace storage {
class Databases;
}

namespace server {

// Throws DatabaseFailure, which says what to fix, when the mode is unknown or lacks a setting that it needs.
void CheckModeSettings(const config::CmdFlag& settings);

// The one place that chooses the implementations of the shared state: memory on SQLite, a lease and locks in the
// database on MySQL, and Redis for the rest in a cluster. The secrets must be complete. Throws DatabaseFailure.
std::unique_ptr<state::Bundle> MakeState(const config::CmdFlag& settings, storage::Databases& databases,
                                         const std::filesystem::path& folder);

}  // namespace server
