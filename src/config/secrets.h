#pragma once

#include <functional>
#include <string>

#include "config/settings.h"

namespace config {

// Fills in the secrets that no configuration file gave: those written at an earlier start, or, on a database without
// users, new random ones, which are written to conf/app.conf beside the program (readable by its owner alone). Throws
// base::Error when accounts exist whose passwords or credentials could not be read without a missing one, and for any
// missing one in a cluster, whose processes would each generate a different one.
void CompleteSecrets(CmdFlag& flag, const std::string& program_folder, bool has_users);

// Settles whether scripts have system users of their own where no configuration file says it: as the first start has
// decided, which asks `is_possible` and keeps a yes beside the secrets.
void SettleScriptUser(CmdFlag& flag, const std::string& program_folder, bool is_first_start,
                      const std::function<bool()>& is_possible);

// Where both are kept.
std::string SecretsFile(const std::string& program_folder);

}  // namespace config
