/*
 * Lays out the tables of runs: how long their text columns may be, and which indexes they have.
 * Each record type describes its own table, and Tables gathers the descriptions for whoever
 * prepares a database. The unique indexes are also rules on the data, since the database refuses a
 * second row with the same key. The order of columns in an index matters, because a search can use
 * them only from the left.
 */
#include "runs/schema.h"

#include "runs/placement/project_shards.h"
#include "runs/records/app_inst.h"
#include "runs/records/counts.h"
#include "runs/records/de_duplicate_data.h"
#include "runs/records/delay_appinst_queue.h"
#include "runs/records/execution.h"
#include "runs/records/execution_summary.h"
#include "runs/records/local_variable.h"
#include "runs/records/open_run.h"
#include "runs/records/repetition.h"
#include "runs/records/run_signal.h"
#include "runs/records/sub_execution.h"

namespace runs {

// Every index here slows down every run: one for each query that needs it, and no more. Free text, such as names, has
// no length limit: no run may fail because of it.
storage::Layout Execution::Table() {
    // Two indexes begin with the project because neither replaces the other: with `workflow_id` in
    // between, the longer one can't narrow a search by project and status to that status.
    return {.table = "execution",
            .lengths = {{"uid", 32},
                        {"p_uid", 32},
                        {"first_uid", 32},
                        {"mode", 10},
                        {"project", 100},
                        {"user", 100},
                        {"executor", 100},
                        {"status", 10},
                        {"execute_ip", 45},
                        {"trigger_app", 100},
                        {"start_app_inst_id", 100},
                        {"end_app_inst_id", 100},
                        {"engine", 100},
                        {"begun_by", 100},
                        {"ip_country", 255},
                        {"ip_province", 255},
                        {"start_at", 64},
                        {"end_at", 64}},
            .sparselyIndexed = {"p_uid"},
            .indexes = {storage::Unique("execution_uniq", {"uid"}),
                        {"execution_project_status", {"project", "status"}},
                        {"execution_workflow_status", {"project", "workflow_id", "status"}}},
            .fullText = storage::FullText{.text = "search_text", .beside = {"project", "workflow_id", "status"}}};
}

// One row for each block of a workflow in a project. The other two indexes begin with `block` and
// `workflow_id`, for searches that don't name the project and so can't use the unique one.
storage::Layout ExecutionSummary::Table() {
    return {.table = "execution_summary",
            .lengths = {{"project", 100}, {"first_start", 64}, {"last_start", 64}, {"last_end", 64}},
            .indexes = {storage::Unique("execution_summary_uniq", {"project", "workflow_id", "block"}),
                        {"execution_summary_block", {"block", "project"}},
                        {"execution_summary_unsettled", {"workflow_id", "unsettled"}}}};
}

// The unique index keeps a pass of a node from being stored twice in a run. It also carries
// StoredPasses: its outline selects by `execution_uid`, optionally with `node_id`, and asks for
// just these columns and the id. With another column order, or one column less, that query would
// have to go through the rows with their large results.
storage::Layout AppInst::Table() {
    return {.table = "app_inst",
            .lengths = {{"uid", 32},
                        {"execution_uid", 32},
                        {"node_id", 100},
                        {"event_gateway_instid", 100},
                        {"template", 100},
                        {"user", 100},
                        {"project", 100},
                        {"status", 32},
                        {"error_status", 10},
                        {"execute_ip", 45},
                        {"trigger_token", 50}},
            .sparselyIndexed = {"trigger_token"},
            .indexes = {storage::Unique("app_inst_uniq", {"execution_uid", "node_id", "index", "loop_index"})}};
}

// At most one row for each run. `open_run_due` serves searches that fix `owner` and `needs_slot`
// and then take a range or order of `due`; a search by `due` alone gains nothing from it.
storage::Layout OpenRun::Table() {
    return {.table = "open_run",
            .lengths = {{"uid", 32}, {"project", 100}},
            .indexed = {"workflow_id"},
            .indexes = {storage::Unique("open_run_uniq", {"uid"}), {"open_run_due", {"owner", "needs_slot", "due"}}}};
}

// Finds the signals of one run in the order of their numbers. The index isn't unique, so the
// database accepts two signals with the same number.
storage::Layout RunSignal::Table() {
    return {.table = "run_signal",
            .lengths = {{"project", 100}, {"uid", 32}, {"kind", 10}, {"node_id", 100}},
            .indexes = {{"run_signal_number", {"uid", "number"}}}};
}

// A workflow has at most one row here, so two transactions that want it meet at the same row.
storage::Layout StartLock::Table() {
    return {.table = "start_lock", .indexes = {storage::Unique("start_lock_uniq", {"workflow_id"})}};
}

// The same `start_key` is accepted once for each value of `repeats`: a second row with both equal
// is refused, while the key may return under another `repeats`. `uid` needs its own index, as the
// unique one doesn't contain it.
storage::Layout Repetition::Table() {
    return {.table = "run_repetition",
            .lengths = {{"uid", 32}, {"repeats", 32}, {"start_key", 64}},
            .indexed = {"uid"},
            .indexes = {storage::Unique("run_repetition_uniq", {"repeats", "start_key"})}};
}

// The key is the parent's instance, down to its loop index, so an instance has at most one link,
// which is why ReadLink can return a single one. The index on `c_uid` serves the opposite way,
// from the started run to its parent.
storage::Layout SubExecution::Table() {
    return {.table = "sub_execution",
            .lengths = {{"p_uid", 32},
                        {"p_node_id", 100},
                        {"c_uid", 32},
                        {"c_status", 10},
                        {"c_end", 10},
                        {"call_id", 32},
                        {"test_uid", 32},
                        {"first_uid", 32}},
            .indexed = {"c_uid"},
            .indexes = {storage::Unique("sub_execution_uniq", {"p_uid", "p_node_id", "p_index", "p_loop_index"})}};
}

// Not unique, so a run can have several entries waiting at once.
storage::Layout DelayAppinstQueue::Table() {
    return {.table = "delay_appinst_queue",
            .lengths = {{"engine", 64},
                        {"execution_uid", 32},
                        {"workflow_user", 100},
                        {"project", 100},
                        {"app_inst_id", 100},
                        {"boot", 36}},
            .indexed = {"execution_uid"}};
}

// A variable's name is unique within its workflow; other workflows may use the same one.
storage::Layout LocalVariable::Table() {
    return {.table = "local_variable",
            .lengths = {{"user", 100}, {"project", 100}, {"variable_name", 200}, {"variable_type", 200}},
            .indexes = {storage::Unique("local_variable_uniq", {"workflow_id", "variable_name"})}};
}

// The same rule for each run: every run can hold its own row for a name, but not two.
storage::Layout LocalVariableInst::Table() {
    return {.table = "local_variable_inst",
            .lengths = {{"execution_uid", 32},
                        {"user", 100},
                        {"project", 100},
                        {"variable_name", 200},
                        {"variable_type", 200}},
            .indexes = {storage::Unique("local_variable_inst_uniq", {"execution_uid", "variable_name"})}};
}

// One row for each workflow, status and day in a project. `user` and `engine` aren't part of the
// key, so they can't split a count into several rows. The second index is for a project's days
// across all workflows, where the unique one helps only with the project.
storage::Layout DailyExecCount::Table() {
    return {.table = "daily_exec_count",
            .lengths = {{"user", 128}, {"project", 100}, {"engine", 128}, {"status", 128}, {"date", 64}},
            .indexes = {storage::Unique("daily_exec_count_uniq", {"project", "workflow_id", "status", "date"}),
                        {"daily_exec_count_date", {"project", "date"}}}};
}

// One row for each country and day of a workflow. A new country adds a row and never a column.
storage::Layout DailyCountryCount::Table() {
    return {.table = "daily_country_count",
            .lengths = {{"project", 100}, {"country", 255}, {"date", 64}},
            .indexes = {storage::Unique("daily_country_count_uniq", {"project", "workflow_id", "country", "date"})}};
}

// Counted like the countries, with the province in the key. The country isn't stored here, so
// provinces of the same name would share a row.
storage::Layout DailyProvinceCount::Table() {
    return {.table = "daily_province_count",
            .lengths = {{"project", 128}, {"province", 255}, {"date", 64}},
            .indexes = {storage::Unique("daily_province_count_uniq", {"project", "workflow_id", "province", "date"})}};
}

// One row for each digest within a workflow. A search by the digest alone has no index to use.
storage::Layout AppInstCount::Table() {
    return {.table = "app_inst_count",
            .lengths = {{"inst_id_md5", 32}},
            .indexes = {storage::Unique("app_inst_count_uniq", {"workflow_id", "inst_id_md5"})}};
}

// One row for each writer, so a writer's next batch has to update its row instead of adding
// another.
storage::Layout CountBatch::Table() {
    return {.table = "count_batch",
            .lengths = {{"writer", 32}},
            .indexes = {storage::Unique("count_batch_uniq", {"writer"})}};
}

// The same `md5` may appear in several workflows but once in each, even when `seen_by` differs,
// since that column isn't part of the unique key. The second index finds what one `seen_by` has
// left in a workflow.
storage::Layout DeDuplicateData::Table() {
    return {.table = "de_duplicate_data",
            .lengths = {{"md5", 32}, {"seen_by", 200}},
            .indexes = {storage::Unique("de_duplicate_data_uniq", {"workflow_id", "md5"}),
                        {"de_duplicate_data_step", {"workflow_id", "seen_by"}}}};
}

// A project belongs to one shard at most, while a shard may hold many projects.
storage::Layout ProjectShard::Table() {
    return {.table = "project_shard",
            .lengths = {{"project", 100}, {"shard", 100}},
            .indexes = {storage::Unique("project_shard_uniq", {"project"})}};
}

// A new record type must be added here as well: its layout alone doesn't get its table prepared by
// callers that pass on this list, as the tests do.
std::vector<storage::Table> Tables() {
    using storage::TableOf;
    return {TableOf<Execution>(),          TableOf<AppInst>(),
            TableOf<SubExecution>(),       TableOf<DelayAppinstQueue>(),
            TableOf<LocalVariable>(),      TableOf<LocalVariableInst>(),
            TableOf<DeDuplicateData>(),    TableOf<DailyExecCount>(),
            TableOf<AppInstCount>(),       TableOf<CountBatch>(),
            TableOf<ExecutionSummary>(),   TableOf<OpenRun>(),
            TableOf<RunSignal>(),          TableOf<StartLock>(),
            TableOf<ProjectShard>(),       TableOf<DailyCountryCount>(),
            TableOf<DailyProvinceCount>(), TableOf<Repetition>()};
}

}  // namespace runs
