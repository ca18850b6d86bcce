/*
 * Describes the table that ties users to uids and lists it together with that of daemon runs.
 */
#include "scripts/schema.h"

#include "scripts/daemon_runs.h"
#include "scripts/sandbox/identities.h"

namespace scripts {

// No two rows may share a uid, while lookups by user have an index.
storage::Layout LinuxUserNamespace::Table() {
    return {.table = "linux_user_namespace",
            .lengths = {{"user", 100}, {"uid", 20}, {"seq", 50}},
            .indexed = {"user"},
            .indexes = {storage::Unique("linux_user_namespace_uniq", {"uid"})}};
}

std::vector<storage::Table> Tables() {
    return {storage::TableOf<LinuxUserNamespace>(), storage::TableOf<DaemonRunLog>()};
}

}  // namespace scripts
