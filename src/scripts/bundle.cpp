#include "scripts/bundle.h"

#include "scripts/runner.h"

namespace scripts {

Bundle::Bundle(storage::Databases& databases, const config::CmdFlag& settings, const std::filesystem::path& folder,
               const std::vector<std::filesystem::path>& secret_files)
    : runner(services_.Make<Runner>(databases, settings, folder, secret_files)) {}

}  // namespace scripts
