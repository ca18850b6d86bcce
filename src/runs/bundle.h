#pragma once

#include <filesystem>

#include "base/owner.h"

namespace accounts {
struct Accounts;
}
namespace config {
struct CmdFlag;
}
namespace http {
class Client;
}
namespace state {
struct Bundle;
}
namespace storage {
class Databases;
}
namespace workflows {
struct Bundle;
}

namespace runs {

struct Archive;
class CallerPlaces;
class DeletedProjects;
class LeftTests;
class LocalVariables;
class OwnedRuns;
class RunReader;
class Runs;
class SeenData;

// The services for open and ended runs. The archive observes them, so it is built first and ends last.
struct Bundle {
private:
    base::Owner services_;

public:
    Bundle(storage::Databases& databases, state::Bundle& state, accounts::Accounts& accounts,
           workflows::Bundle& workflows, http::Client& client, const config::CmdFlag& settings,
           const std::filesystem::path& folder);

    // `owned` must have its driver by now.
    void Start();
    // Ends the cleaning, which calls whoever else keeps something of runs.
    void Stop();

    Archive& archive;
    Runs& live;
    OwnedRuns& owned;
    RunReader& reader;
    SeenData& seenData;
    LocalVariables& localVariables;
    DeletedProjects& deletedProjects;
    LeftTests& leftTests;
    CallerPlaces& callerPlaces;

private:
    const config::CmdFlag& settings_;
};

}  // namespace runs
