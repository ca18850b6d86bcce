/*
 * Describes how the records of the triggers are stored, with their table names, text lengths and
 * indexes, and lists these tables together with that of the daemons.
 */
#include "triggers/schema.h"

#include "triggers/daemons/daemon.h"
#include "triggers/listeners/sockets.h"
#include "triggers/schedules/crontab.h"

namespace triggers {

// At most one schedule for each workflow, so an old row must be deleted before a new one is
// inserted.
storage::Layout Crontab::Table() {
    return {.table = "crontab",
            .lengths = {{"name", 200}, {"project", 100}, {"user", 100}, {"cron", 1000}},
            .indexes = {storage::Unique("crontab_uniq", {"workflow_id"})}};
}

// The unique index is what makes a due time start one run: the second process to insert it fails.
storage::Layout CrontabLog::Table() {
    return {.table = "crontab_log",
            .lengths = {{"execution_uid", 32}, {"cron", 1000}},
            .indexes = {storage::Unique("crontab_log_uniq", {"workflow_id", "due"})}};
}

storage::Layout Socket::Table() {
    return {.table = "socket",
            .lengths = {{"name", 200}, {"events", 200}, {"host", 60}, {"port", 60}, {"type", 32}, {"execute_ip", 32}},
            .indexed = {"workflow_id"}};
}

std::vector<storage::Table> Tables() {
    return {storage::TableOf<Crontab>(), storage::TableOf<CrontabLog>(), storage::TableOf<Socket>(),
            storage::TableOf<Daemon>()};
}

}  // namespace triggers
