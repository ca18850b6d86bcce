/*
 * Turns workflow documents into rows and back, and keeps the rows and their numbered versions in
 * the main database. MakeWorkflow brings a document into one normal form, so that an unchanged
 * definition gives the same text and the same digest again. Store then writes the row and compares
 * that digest with the newest version's to decide whether a new version is due. StoredDocument
 * goes the other way and puts back what the stored text leaves out. The remaining methods are
 * mostly queries that share the trigger condition below.
 */
#include "workflows/workflows.h"

#include <set>

#include "accounts/projects/configs.h"
#include "base/crypto/crypto.h"
#include "base/error.h"
#include "base/log/log.h"
#include "workflows/document/graph.h"
#include "workflows/document/live_start.h"

namespace workflows {
namespace {

using storage::Connection;

// The condition "one of these kinds starts it", as one text for any number of kinds. It takes the list twice.
constexpr std::string_view kStartedBy = "(?='' or instr(?, ',' || trigger_app || ',')>0)";

// Puts a comma on both sides of each kind, as in ",crontab,sync-api,". The condition searches for
// the kind with its commas, so "api" isn't found inside "sync-api". No kinds give "", which the
// condition takes as "any".
std::string ListOf(const std::vector<std::string>& trigger_apps) {
    std::string list;
    for (const std::string& kind : trigger_apps) list.append(list.empty() ? "," : "").append(kind).append(",");
    return list;
}

// Takes the next number unless the definition is the newest version's. Returns the number of the current version.
std::int64_t CreateWorkflowHistoryV2(Connection& connection, const Workflow& workflow, std::string_view summary,
                                     std::string_view user) {
    // Only the newest version is compared. If A is version 1 and B is version 2, storing A again
    // makes version 3 instead of returning to 1.
    const auto newest =
        connection.Find<WorkflowVersion>("where workflow_id=? order by version desc limit 1", workflow.id);
    // The summary and the user are dropped in this case, as no version is written.
    if (newest && newest->md5 == workflow.md5) return newest->version;

    // The conversion through JSON carries over the members that both types share. That includes
    // the workflow's id, which must not become the id of the version, so it is reset and kept as
    // workflowId.
    auto version = json::To<WorkflowHistory>(json::ToValue(workflow));
    version.id = 0;
    version.workflowId = workflow.id;
    version.version = newest ? newest->version + 1 : 1;
    version.changeSummary = summary;
    version.isCurrent = true;
    version.createdBy = user;
    // Clearing one mark is enough because the newest version is the only current one. This must
    // stay in the same transaction as the insert, or a workflow could be left with no current
    // version or with two.
    if (newest)
        connection.Update<WorkflowHistory>("is_current=? where workflow_id=? and version=?", false, workflow.id,
                                           newest->version);
    connection.Insert(version);
    return version.version;
}

}  // namespace

// Decides what counts as a change of the definition. Columns that aren't listed, such as `enabled`
// or `user`, matter only as far as the text in `apps` contains them. Changing the members or their
// order would change the digests of existing workflows, and their next save would make a version
// without any real change.
std::string Digest(const Workflow& workflow) {
    return base::MD5(workflow.name + workflow.project + workflow.desc + workflow.triggerApp + workflow.startAppInstId +
                     workflow.endAppInstId + workflow.engine + workflow.apps);
}

// Works on its own copy of the document. The steps that normalise it must come before the text is
// made, and the text and the trigger before the digest, since both go into it.
Workflow MakeWorkflow(std::string_view project, std::string_view user, WorkflowData document, const NodeTypes& types) {
    Workflow workflow;
    workflow.id = document.workflowId;
    workflow.project = document.project = project;
    workflow.user = document.user = user;
    // The default must be set before the next line, so that a document without an engine is stored
    // like a "standard" one: "" with storeInDb false becomes "standard" with true, while "fast"
    // with false stays as it is.
    if (document.engine.empty()) document.engine = "standard";
    if (document.engine == "standard") document.storeInDb = true;

    const Graph graph(document.apps);
    // `graph.inLoop` has the same order as `apps`. What the document said about loops and
    // references is overwritten, so stale values from a client don't reach the digest.
    for (std::size_t at = 0; at < document.apps.size(); ++at) {
        document.apps[at].isInLoop = graph.inLoop[at];
        document.apps[at].exprNodeList = GetAppDataExprNodeList(document.apps[at]);
        // Programs don't care where a node is drawn. The editor spreads those that lie in one place.
        if (document.apps[at].positions.empty()) document.apps[at].positions = {0, 0};
    }
    // The first save of a workflow doesn't know its id yet, and the second one must still find the same text.
    document.workflowId = 0;
    // Left in the text, these would make equal definitions look different. StoredDocument, for
    // example, sets `mode` to "trigger", and a document that was fetched and saved again would
    // otherwise get a new version.
    for (std::string* member : {&document.uid, &document.startAppInstId, &document.endAppInstId, &document.executor,
                                &document.mode, &document.triggerData})
        member->clear();

    workflow.name = document.name;
    workflow.desc = document.desc;
    workflow.engine = document.engine;
    workflow.enabled = document.enabled;
    workflow.agentEnabled = document.agentEnabled;
    workflow.storeInDb = document.storeInDb;
    workflow.inputSchema = document.inputSchema;
    workflow.outputSchema = document.outputSchema;
    // Without a live start the trigger stays empty, and then lists that ask for certain kinds
    // don't show the workflow.
    if (const AppData* const start = LiveStart(document, types)) workflow.triggerApp = start->template_;
    workflow.apps = DocumentText(document);
    workflow.md5 = Digest(workflow);
    return workflow;
}

// The text holds 0 as the workflow's id and no mode, so these must be filled in here. Columns such
// as `enabled` can change without the text being written anew, hence they win. The name and
// storeInDb are not taken from the columns but stay as the text has them.
WorkflowData StoredDocument(const Workflow& workflow) {
    auto document = json::To<WorkflowData>(json::Parse(workflow.apps));
    document.workflowId = workflow.id;
    document.project = workflow.project;
    document.user = workflow.user;
    document.desc = workflow.desc;
    document.engine = workflow.engine;
    document.inputSchema = workflow.inputSchema;
    document.outputSchema = workflow.outputSchema;
    document.enabled = workflow.enabled;
    document.agentEnabled = workflow.agentEnabled;
    document.mode = "trigger";
    return document;
}

// Opens a transaction of its own, so the row, its version and the current number are stored
// together or not at all.
Workflow Workflows::Store(Workflow workflow, std::string_view summary, std::string_view user) {
    return databases_.Main().Write([&](Connection& connection) { return Store(connection, workflow, summary, user); });
}

Workflow Workflows::Store(Connection& connection, Workflow workflow, std::string_view summary, std::string_view user) {
    if (workflow.id == 0) {
        // The version below refers to the workflow's id, so a new row must be inserted first to
        // get one.
        connection.Insert(workflow);
    } else {
        // The project is part of the condition: an id that belongs to another project matches no
        // row and ends as notExist before any version is written.
        const auto changed = connection.Save(workflow, "where id=? and project=?", workflow.id, workflow.project);
        if (changed == 0) throw base::Error(base::codes::kNotExist);
    }
    workflow.currentVersion = CreateWorkflowHistoryV2(connection, workflow, summary, user);
    // The number is known only after the history was consulted, and the history needs the row's
    // id, so the row is written in two steps.
    connection.Update<Workflow>("current_version=? where id=?", workflow.currentVersion, workflow.id);
    return workflow;
}

std::optional<Workflow> Workflows::GetWorkflow(std::int64_t id) {
    return databases_.Main().Read([&](Connection& connection) { return connection.Find<Workflow>("where id=?", id); });
}

std::optional<Workflow> Workflows::GetWorkflowByProject(std::int64_t id, std::string_view project) {
    return databases_.Main().Read(
        [&](Connection& connection) { return connection.Find<Workflow>("where id=? and project=?", id, project); });
}

std::optional<Workflow> Workflows::GetLatestWorkflow(std::string_view project,
                                                     const std::vector<std::string>& trigger_apps) {
    // The condition has two placeholders for the list, therefore `kinds` is passed twice. The
    // highest id counts as the newest.
    const std::string kinds = ListOf(trigger_apps);
    return databases_.Main().Read([&](Connection& connection) {
        return connection.Find<Workflow>("where project=? and " + std::string(kStartedBy) + " order by id desc limit 1",
                                         project, kinds, kinds);
    });
}

std::optional<WorkflowData> Workflows::GetWorkflowData(std::int64_t id) {
    const auto workflow = GetWorkflow(id);
    return workflow ? std::optional(StoredDocument(*workflow)) : std::nullopt;
}

accounts::Page<WorkflowItem> Workflows::GetWorkflowList(const WorkflowFilter& filter) {
    // Count and Select share this text, so the total covers all matches and not just the page. A
    // placeholder followed by "or" switches its filter off when the member is empty, which is why
    // those values are passed twice. The lower date limit needs no such test, as every text is >=
    // ''. Whoever adds a condition must extend both argument lists in the same order.
    const std::string where =
        "where project=? and (lower(name) like lower(?) escape '!' or lower(`desc`) like lower(?) escape '!') "
        "and cast(create_at as char)>=? and (?='' or cast(create_at as char)<=?) and (?=-1 or enabled=?) and (?='' or "
        "engine=?) and " +
        std::string(kStartedBy);
    const std::string pattern = storage::Containing(filter.keyword);
    const std::string kinds = ListOf(filter.triggerApps);
    const auto& [from, to] = filter.created;
    // -1 means that both states are wanted; otherwise the value is 0 or 1.
    const int enabled = filter.enabled ? *filter.enabled : -1;

    return databases_.Main().Read([&](Connection& connection) {
        return accounts::Page<WorkflowItem>{
            .total = connection.Count<WorkflowItem>(where, filter.project, pattern, pattern, from, to, to, enabled,
                                                    enabled, filter.engine, filter.engine, kinds, kinds),
            .list = connection.Select<WorkflowItem>(where + " order by id desc limit ? offset ?", filter.project,
                                                    pattern, pattern, from, to, to, enabled, enabled, filter.engine,
                                                    filter.engine, kinds, kinds, accounts::PageLimit(filter.limit),
                                                    accounts::PageOffset(filter.offset))};
    });
}

std::vector<WorkflowName> Workflows::WorkflowList(std::string_view project,
                                                  const std::vector<std::string>& trigger_apps,
                                                  std::string_view engine) {
    const std::string kinds = ListOf(trigger_apps);
    return databases_.Main().Read([&](Connection& connection) {
        return connection.Select<WorkflowName>(
            "where project=? and (?='' or engine=?) and " + std::string(kStartedBy) + " order by id desc", project,
            engine, engine, kinds, kinds);
    });
}

std::vector<WorkflowInterface> Workflows::GetWorkflowsByIds(std::string_view project,
                                                            const std::vector<std::int64_t>& ids) {
    if (ids.empty()) return {};
    return databases_.Main().Read([&](Connection& connection) {
        std::vector<WorkflowInterface> found;
        // The set drops repeated ids and sorts them downwards, so 3, 9, 3 gives 9 and then 3. Ids
        // that are missing or belong to another project are left out without an error.
        for (const std::int64_t id : std::set<std::int64_t, std::greater<>>(ids.begin(), ids.end()))
            if (auto workflow = connection.Find<WorkflowInterface>("where id=? and project=?", id, project))
                found.push_back(std::move(*workflow));
        return found;
    });
}

std::map<std::int64_t, std::string> Workflows::GetWorkflowNameByIds(const std::vector<std::int64_t>& ids) {
    if (ids.empty()) return {};
    return databases_.Main().Read([&](Connection& connection) {
        std::map<std::int64_t, std::string> names;
        // Ids without a workflow get no entry, so the map can be smaller than the list. Unlike
        // GetWorkflowsByIds this doesn't ask for the project.
        for (const std::int64_t id : ids)
            if (auto name = connection.Value<std::string>("select name from workflow where id=?", id))
                names.emplace(id, std::move(*name));
        return names;
    });
}

// Here an empty list finds nothing, whereas in the lists above it means any kind. A kind given
// twice would return its workflows twice.
std::vector<Workflow> Workflows::GetEnabled(const std::vector<std::string>& trigger_apps) {
    return databases_.Main().Read([&](Connection& connection) {
        std::vector<Workflow> all;
        for (const std::string& kind : trigger_apps)
            for (auto& workflow : connection.Select<Workflow>("where trigger_app=? and enabled=?", kind, true))
                all.push_back(std::move(workflow));
        return all;
    });
}

std::string Workflows::GetWorkflowNameById(std::int64_t id) {
    return databases_.Main().Read([&](Connection& connection) {
        return connection.Value<std::string>("select name from workflow where id=?", id).value_or("");
    });
}

std::string Workflows::GetWorkflowProjectById(std::int64_t id) {
    return databases_.Main().Read([&](Connection& connection) {
        return connection.Value<std::string>("select project from workflow where id=?", id).value_or("");
    });
}

std::string Workflows::GetWorkflowAuthorById(std::int64_t id) {
    return databases_.Main().Read([&](Connection& connection) {
        return connection.Value<std::string>("select `user` from workflow where id=?", id).value_or("");
    });
}

bool Workflows::IsWorkflowEnable(std::int64_t id) {
    return databases_.Main().Read([&](Connection& connection) {
        return connection.Value<bool>("select enabled from workflow where id=?", id).value_or(false);
    });
}

// The try block spans the whole function, so a failure of the count is logged like one of the
// update. Only base::Error is caught. `execute_ip>''` holds for rows with an address and for
// neither empty nor null ones.
void Workflows::ResetAllWorkflow() try {
    // Mostly there is nothing to do, and then shutdown must not wait for a locked database.
    const auto assigned = databases_.Main().Read(
        [](Connection& connection) { return connection.Count<Workflow>("where execute_ip>?", ""); });
    if (assigned == 0) return;
    databases_.Main().Write(
        [](Connection& connection) { connection.Update<Workflow>("execute_ip=? where execute_ip>?", "", ""); });
} catch (const base::Error& error) {
    base::log::Warning("The workflows' servers can't be reset: {} {}", error.what(), error.Cause());
}

void Workflows::MendStoreInDb() {
    constexpr const char* kMark = "store_in_db";
    // An empty mark means that the repair hasn't been done yet. Looking with Read first spares
    // later calls the write transaction.
    const auto is_done = [&](Connection& connection) { return !accounts::Configs::GetMark(connection, kMark).empty(); };
    if (databases_.Main().Read(is_done)) return;
    databases_.Main().Write([&](Connection& connection) {
        // Only the columns are wrong; the text still has what was wanted, so it serves as the
        // source. Rows of the "standard" engine are left alone because their runs are always to be
        // stored. The pattern relies on the text having no space after the colon.
        for (const std::string table : {"workflow", "workflow_history"})
            connection.Execute("update " + table + " set store_in_db=? where engine='fast' and apps like ?", false,
                               R"(%"storeInDb":false%)");
        // Set in the same transaction as the updates: if one of them fails, the mark is missing
        // too and the next call tries again.
        accounts::Configs::SetMark(connection, kMark, "mended");
    });
}

accounts::Page<WorkflowVersion> Workflows::GetWorkflowVersionList(std::int64_t id, std::int64_t limit,
                                                                  std::int64_t offset) {
    // Reads only the history, so the versions of a deleted workflow can still be listed. The total
    // doesn't depend on limit or offset.
    return databases_.Main().Read([&](Connection& connection) {
        return accounts::Page<WorkflowVersion>{
            .total = connection.Count<WorkflowVersion>("where workflow_id=?", id),
            .list = connection.Select<WorkflowVersion>("where workflow_id=? order by version desc limit ? offset ?", id,
                                                       accounts::PageLimit(limit), accounts::PageOffset(offset))};
    });
}

std::optional<WorkflowHistory> Workflows::GetWorkflowVersion(std::int64_t id, std::int64_t version) {
    return databases_.Main().Read([&](Connection& connection) {
        return connection.Find<WorkflowHistory>("where workflow_id=? and version=?", id, version);
    });
}

std::optional<std::string> Workflows::GetWorkflowAppsFromMd5(std::string_view digest) {
    return databases_.Main().Read([&](Connection& connection) {
        // Several versions can share a digest, for example after a definition was changed and
        // changed back, and any of them has the text. Searching the history instead of the
        // workflows also finds definitions that are no longer current.
        return connection.Value<std::string>("select apps from workflow_history where md5=? limit 1", digest);
    });
}

}  // namespace workflows
