#include "triggers/schema.h"

#include "triggers/crontab.h"

namespace triggers {

storage::Layout Crontab::Table() {
    return {.table = "crontab",
            .lengths = {{"name", 200}, {"project", 100}, {"user", 100}, {"cron", 1000}},
            .indexes = {storage::Unique("crontab_uniq", {"workflow_id"})}};
}

storage::Layout CrontabLog::Table() {
    return {.table = "crontab_log",
            .lengths = {{"execution_uid", 32}, {"cron", 1000}},
            .indexes = {storage::Unique("crontab_log_uniq", {"workflow_id", "due"})}};
}

std::vector<storage::Table> Tables() { return {storage::TableOf<Crontab>(), storage::TableOf<CrontabLog>()}; }

}  // namespace triggers
