/*
 * Gives access to the script services by reference while one private owner holds them.
 */
#pragma once

#include <filesystem>
#include <vector>

#include "base/owner.h"

namespace config {
struct CmdFlag;
}
namespace state {
struct Bundle;
}
namespace storage {
class Databases;
}

namespace scripts {

class DaemonRuns;
class GoPlugins;
class Runner;

// The services that run users' code.
struct Bundle {
private:
    // Must stay the first member: the references below are set from what it makes.
    base::Owner services_;

public:
    Bundle(storage::Databases& databases, state::Bundle& state, const config::CmdFlag& settings,
           const std::filesystem::path& folder, const std::vector<std::filesystem::path>& secret_files);

    Runner& runner;
    DaemonRuns& daemonRuns;
    GoPlugins& goPlugins;
};

}  // namespace scripts
