#pragma once

#include <filesystem>
#include <vector>

#include "base/owner.h"

namespace config {
struct CmdFlag;
}
namespace storage {
class Databases;
}

namespace scripts {

class Runner;

// The services that run users' code.
struct Bundle {
private:
    base::Owner services_;

public:
    Bundle(storage::Databases& databases, const config::CmdFlag& settings, const std::filesystem::path& folder,
           const std::vector<std::filesystem::path>& secret_files);

    Runner& runner;
};

}  // namespace scripts
