/*
 * Describes to the storage layer how the workspace's records are kept: a table name for each
 * record type, length limits for text columns and, where needed, indexes. Tables() gathers the
 * layouts into one list, from which a database is prepared before records are read or written. The
 * unique indexes carry rules that callers can build on, such as one form instance per run, node,
 * index and loop_index. Columns are named by plain strings, so a renamed field has to be followed
 * here by hand.
 */
#include "workspace/schema.h"

#include "workspace/approvals/approval.h"
#include "workspace/email_approvals/email_approval.h"
#include "workspace/files/upload_file.h"
#include "workspace/forms/form.h"
#include "workspace/forms/form_inst.h"
#include "workspace/snippet.h"
#include "workspace/voice/voice_assistant.h"

namespace workspace {

// A filepath can stand in one row only, whatever the project or user of that row.
storage::Layout CodeSnippet::Table() {
    return {.table = "code_snippet",
            .lengths = {{"user", 100},
                        {"project", 100},
                        {"filename", 200},
                        {"language", 100},
                        {"desc", 1024},
                        {"filepath", kMaxPathBytes},
                        {"md5", 32}},
            .indexed = {"project"},
            .indexes = {storage::Unique("code_snippet_uniq", {"filepath"})}};
}

// No unique index holds a node to one row, so whoever inserts has to delete the older rows first,
// as Deployments does.
storage::Layout AppServerless::Table() {
    return {.table = "app_serverless",
            // What comes from a document is as long as its author likes, and must not keep it from being saved.
            .lengths = {{"project", 100},
                        {"user", 100},
                        {"mode", 255},
                        {"func_name", 255},
                        {"snippet_operation", 255},
                        {"md5", 32}},
            .indexed = {"project", "workflow_id"}};
}

// The second unique index holds a node to one row per run, index and loop_index: (r, n, 0, 0) and
// (r, n, 0, 1) can both be stored, but a second (r, n, 0, 0) is refused.
storage::Layout EmailApproval::Table() {
    return {
        .table = "email_approval",
        .lengths = {{"execution_uid", 32},
                    {"approval_id", 32},
                    {"type", 32},
                    {"project", 100},
                    {"node_id", 100},
                    {"lang", 32}},
        .indexes = {storage::Unique("email_approval_uniq", {"approval_id"}),
                    storage::Unique("email_approval_asker_uniq", {"execution_uid", "node_id", "index", "loop_index"})}};
}

// The pair is unique, so one user can't be entered twice for the same approval.
storage::Layout EmailApprovalOperation::Table() {
    return {.table = "email_approval_operation",
            .lengths = {{"approval_id", 32}, {"user", 254}},
            .indexes = {storage::Unique("email_approval_operation_uniq", {"approval_id", "user"})},
            .uniqueIds = true};
}

// Free text has no length limit here: a run must not fail because of a long title.
storage::Layout Approval::Table() {
    // The unique index begins with execution_uid, so it also serves a search for all approvals of
    // one run.
    return {.table = "approval",
            .lengths = {{"project", 100},
                        {"workflow_user", 100},
                        {"execution_uid", 32},
                        {"app_inst_id", 100},
                        {"template", 100},
                        {"start_at", 64},
                        {"end_at", 64},
                        {"execute_ip", 45}},
            .indexes = {storage::Unique("approval_uniq", {"execution_uid", "app_inst_id", "index", "loop_index"})},
            .uniqueIds = true};
}

// A search by user alone gets no help from the unique index, which begins with approval_id. The
// second index begins with user and serves such a search with or without a status.
storage::Layout ApprovalOperation::Table() {
    return {.table = "approval_operation",
            .lengths = {{"execution_uid", 32}, {"user", 100}, {"project", 100}, {"telegram_id", 100}},
            .indexes = {storage::Unique("approval_operation_uniq", {"approval_id", "user"}),
                        {"approval_operation_user", {"user", "status"}}},
            .uniqueIds = true};
}

// A file_id is unique within its project only: two projects may hold the same one. It has an index
// of its own because both of the others begin with project.
storage::Layout UploadFile::Table() {
    return {.table = "upload_file",
            .lengths = {{"file_id", 200}, {"project", 100}, {"user", 100}, {"name", kMaxName}},
            .indexed = {"file_id"},
            .indexes = {storage::Unique("upload_file_uniq", {"project", "file_id"}),
                        {"upload_file_place", {"project", "content"}}}};
}

// One uid may have several rows, as long as their types differ.
storage::Layout Form::Table() {
    return {.table = "form",
            .lengths = {{"name", 200}, {"user", 100}, {"project", 100}, {"uid", 32}, {"type", 32}},
            .indexed = {"project"},
            .indexes = {storage::Unique("form_uniq", {"uid", "type"})}};
}

storage::Layout FormWorkflowMap::Table() {
    // Names and members come from a document, and are as long as its author likes.
    return {.table = "form_workflow_map",
            .lengths = {{"project", 100}, {"template", 100}},
            .indexed = {"workflow_id", "form_uid"}};
}

// Filling in a form again for the same run, node, index and loop_index has to change the row that
// is there, since a second one is refused.
storage::Layout FormInst::Table() {
    return {.table = "form_inst",
            .lengths = {{"execution_uid", 32}, {"project", 100}, {"node_id", 100}, {"status", 32}, {"uid", 32}},
            .indexed = {"workflow_id"},
            .indexes = {storage::Unique("form_inst_uniq", {"execution_uid", "node_id", "index", "loop_index"})}};
}

// User and status are indexed in both orders: one index narrows by user first, the other finds the
// rows of a status without naming a user.
storage::Layout FormInstOperation::Table() {
    return {
        .table = "form_inst_operation",
        .lengths = {{"execution_uid", 32}, {"node_id", 100}, {"user", 100}, {"project", 100}, {"workflow_user", 100}},
        .indexes = {storage::Unique("form_inst_operation_uniq", {"form_inst_id", "user"}),
                    {"form_inst_operation_run", {"execution_uid", "user"}},
                    {"form_inst_operation_user", {"user", "status"}},
                    {"form_inst_operation_status", {"status", "user"}}},
        .uniqueIds = true};
}

storage::Layout VoiceAssistantCmd::Table() {
    // The command and its pattern come from a document, and are as long as its author likes.
    return {.table = "voice_assistant_cmd", .lengths = {{"user", 100}}, .indexed = {"workflow_id"}};
}

storage::Layout VoiceAssistantConfig::Table() {
    return {.table = "voice_assistant_config", .lengths = {{"user", 100}}};
}

// A new record type needs an entry here besides its Table(), or a database prepared from this list
// gets no table for it.
std::vector<storage::Table> Tables() {
    using storage::TableOf;
    return {TableOf<CodeSnippet>(),
            TableOf<AppServerless>(),
            TableOf<Approval>(),
            TableOf<ApprovalOperation>(),
            TableOf<EmailApproval>(),
            TableOf<EmailApprovalOperation>(),
            TableOf<Form>(),
            TableOf<FormWorkflowMap>(),
            TableOf<FormInst>(),
            TableOf<FormInstOperation>(),
            TableOf<UploadFile>(),
            TableOf<VoiceAssistantCmd>(),
            TableOf<VoiceAssistantConfig>()};
}

}  // namespace workspace
