/*
 * Tells the storage layer how the records of workflows, their versions, templates, APIs, MCP
 * servers and custom apps lie in tables: the table's name, the lengths of columns and the indexes.
 * Each record type has a static Table() for this, and Tables() gathers the types that describe a
 * whole table. Other types only name a table that one of those describes, so several record types
 * can share its rows. Columns are named in snake case, such as trigger_app for the member
 * triggerApp.
 */
#include "workflows/schema.h"

#include "workflows/bindings/mcp.h"
#include "workflows/bindings/published_api.h"
#include "workflows/custom_apps/custom_app.h"
#include "workflows/templates/template.h"
#include "workflows/workflow.h"

namespace workflows {
namespace {

// Of a workflow's row and of its versions, which are copies of it.
std::vector<storage::Layout::Length> RowLengths() {
    // Workflow and WorkflowHistory both take these, so a value that fits a workflow's row also
    // fits the copy in its version. Keep the lengths here rather than in one of the two, or they
    // drift apart.
    return {{"md5", 200},
            {"name", 200},
            {"project", 100},
            {"user", 100},
            {"trigger_app", 100},
            {"trigger_token", 512},
            {"execute_ip", 15},
            {"start_app_inst_id", 100},
            {"end_app_inst_id", 100},
            {"engine", 100}};
}

}  // namespace

storage::Layout Workflow::Table() {
    return {.table = "workflow", .lengths = RowLengths(), .indexed = {"project", "trigger_app", "trigger_token"}};
}

storage::Layout WorkflowHistory::Table() {
    // Starts from the shared lengths and adds the two columns that only versions have.
    auto lengths = RowLengths();
    lengths.insert(lengths.end(), {{"change_summary", 500}, {"created_by", 100}});
    // Version numbers count for each workflow apart: workflows 1 and 2 may both have a version 3,
    // but neither may have it twice.
    return {.table = "workflow_history",
            .lengths = std::move(lengths),
            .indexed = {"md5"},
            .indexes = {storage::Unique("workflow_history_uniq", {"workflow_id", "version"})}};
}

// Lists the columns of the base types as well, since this type describes the whole table. It hides
// the Table() inherited from WorkflowTemplateItem, which gives no lengths or indexes. Some limits
// are tighter than in a workflow's row: 50 instead of 512 for trigger_token, 32 instead of 200 for
// md5.
storage::Layout WorkflowTemplate::Table() {
    return {.table = "workflow_template",
            .lengths = {{"lang", 255},
                        {"name", 200},
                        {"user", 100},
                        {"md5", 32},
                        {"desc", 500},
                        {"trigger_app", 100},
                        {"trigger_token", 50},
                        {"execute_ip", 15},
                        {"start_app_inst_id", 100},
                        {"end_app_inst_id", 100},
                        {"engine", 100},
                        {"app_templates", 2048}},
            .indexes = {storage::Unique("workflow_template_uniq", {"template_id"})}};
}

// These types name a table without lengths or indexes, which the full record type gives. If a
// table is renamed, its name must change here, too.
storage::Layout WorkflowTemplateItem::Table() { return {.table = "workflow_template"}; }
storage::Layout WorkflowName::Table() { return {.table = "workflow"}; }
storage::Layout WorkflowItem::Table() { return {.table = "workflow"}; }
storage::Layout WorkflowInterface::Table() { return {.table = "workflow"}; }
storage::Layout WorkflowVersion::Table() { return {.table = "workflow_history"}; }

// The unique index allows a workflow one row at most, so a second insert for the same workflow_id
// fails.
storage::Layout API::Table() {
    return {.table = "api",
            .lengths = {{"name", 200},
                        {"project", 100},
                        {"user", 100},
                        {"login_verification", 50},
                        {"header_token", 200},
                        {"header_user", 200},
                        {"header_password", 200},
                        {"module", 100},
                        {"function", 100},
                        {"method", 100},
                        {"whitelist_ips", 1024}},
            .indexed = {"project"},
            .indexes = {storage::Unique("api_workflow_uniq", {"workflow_id"})}};
}

// Here workflow_id has a plain index, so several rows may belong to one workflow.
storage::Layout MCP::Table() {
    return {.table = "mcp",
            .lengths = {{"project", 255}, {"trigger_token", 100}, {"name", 255}, {"type", 255}, {"token", 255}},
            .indexed = {"project", "workflow_id"}};
}

// Tool names are unique within a workflow only: two workflows may both have a tool "search".
storage::Layout MCPTool::Table() {
    return {
        .table = "mcp_tool",
        .lengths = {{"project", 255}, {"appinstid", 100}, {"trigger_token", 100}, {"server_name", 1024}, {"name", 255}},
        .indexed = {"project"},
        .indexes = {storage::Unique("mcp_tool_uniq", {"workflow_id", "name"})}};
}

// The same uid may occur in several projects, and even twice in one project if inherited_from
// differs.
storage::Layout CustomApp::Table() {
    return {.table = "custom_app",
            .lengths = {{"uid", 64},
                        {"name", 128},
                        {"icon", 256},
                        {"category", 64},
                        {"version", 32},
                        {"author", 128},
                        {"project", 128},
                        {"user", 128},
                        {"lang", 32},
                        {"doc_url", 512},
                        {"inherited_from", 128}},
            .indexed = {"project"},
            .indexes = {storage::Unique("custom_app_uniq", {"uid", "project", "inherited_from"})}};
}

// Unlike in custom_app, inherited_from plays no part, so a uid has one row at most in a project.
// The lengths equal those of custom_app, so its values fit here.
storage::Layout DeletedCustomApp::Table() {
    return {.table = "deleted_custom_app",
            .lengths = {{"uid", 64}, {"name", 128}, {"project", 128}},
            .indexes = {storage::Unique("deleted_custom_app_uniq", {"uid", "project"})}};
}

// Names each table once, by its full record type. A new table must be added here to be prepared
// with the others; a type that only shares a table must stay out.
std::vector<storage::Table> Tables() {
    return {storage::TableOf<Workflow>(),  storage::TableOf<WorkflowHistory>(), storage::TableOf<API>(),
            storage::TableOf<MCP>(),       storage::TableOf<MCPTool>(),         storage::TableOf<WorkflowTemplate>(),
            storage::TableOf<CustomApp>(), storage::TableOf<DeletedCustomApp>()};
}

}  // namespace workflows
