/*
 * Keeps custom nodes in the database and decides which one a uid means in a project: its own, then
 * none if a record says that its own was deleted or withdrawn, then an inherited or shared one.
 * Share and Retire maintain those records, within the same Write as the change that calls for
 * them. PassOn gives nodes to heirs and notes their origin in `inherited_from`, which decides
 * whether a project's node counts as its own.
 */
#include "workflows/custom_apps/custom_apps.h"

#include <set>

#include "accounts/projects/project.h"
#include "accounts/user.h"
#include "storage/database.h"
#include "workflows/workflow.h"

namespace workflows {
namespace {

// Its values are a project and a uid.
const std::string kOwn = "where project=? and inherited_from in ('', project) and uid=?";
// Its values are a uid and the id of the node that isn't meant.
const std::string kShared = "where uid=? and id<>? and (project='' or is_public=1)";
// What a project can choose; that project is its value, three times.
const std::string kOffered = "(project=? or ((project='' or is_public=1) and not (" +
                             accounts::IsDeserted("custom_app.project") +
                             ") and uid not in (select own.uid from custom_app own where own.project=?) "
                             "and uid not in (select d.uid from deleted_custom_app d where d.project=?)))";
// Stands first: MySQL gives a column the values that those before it have just got.
const std::string kInherited = "inherited_from=case when inherited_from='' then project else inherited_from end, ";

// All projects may name it from now on, so no two such nodes have the same uid.
void Share(storage::Connection& connection, const CustomApp& app) {
    // Records of other projects count too if their node was once shared: workflows anywhere may
    // still name that uid, and would get this node's code. A record of the node's own project is
    // no obstacle.
    if (connection.Count<CustomApp>(kShared, app.uid, app.id) > 0 ||
        connection.Count<DeletedCustomApp>("where uid=? and project<>? and was_private=0", app.uid, app.project) > 0)
        throw storage::DuplicateKey("another project shares a node with the uid " + app.uid + ", or has done so");
    connection.Delete<DeletedCustomApp>("where uid=? and project=?", app.uid, app.project);
}

// Finds the workflows with a node of this kind, by their documents.
std::string NamedIn(const CustomApp& app) { return storage::Containing("\"" + app.uid + "\""); }

// Whoever could name it may go on naming it, also when somebody shares another one with its uid later.
void Retire(storage::Connection& connection, const CustomApp& app) {
    // `app` must be the row from before the change, since its isPublic tells who could name the
    // node until now.
    const bool was_private = app.isPublic != 1;
    // A private node that no workflow of its project names can go without a record. A shared one
    // gets its record without this search.
    if (was_private &&
        connection.Count<Workflow>("where project=? and apps like ? escape '!'", app.project, NamedIn(app)) == 0)
        return;
    // It may have been shared before.
    if (connection.Count<DeletedCustomApp>("where uid=? and project=? and was_private=0", app.uid, app.project) > 0)
        return;
    // A record of a shared node has led to the return above and keeps the name that others saw.
    // What is deleted here can only be one of a private node, so a single record per uid and
    // project remains, with the newest name.
    connection.Delete<DeletedCustomApp>("where uid=? and project=?", app.uid, app.project);
    DeletedCustomApp retired{.uid = app.uid, .name = app.name, .project = app.project, .wasPrivate = was_private};
    connection.Insert(retired);
}

}  // namespace

std::int64_t CustomApps::AddCustomApp(CustomApp app) {
    return databases_.Main().Write([&](storage::Connection& connection) {
        // kOwn passes over nodes that came from another project, so inheriting one doesn't stop a
        // project from adding its own with the same uid.
        if (connection.Count<CustomApp>(kOwn, app.project, app.uid) > 0)
            throw storage::DuplicateKey("the project has a node with the uid " + app.uid);
        // Cleared before Share, because kShared leaves out the node with this id: an id set by the
        // caller would exempt a stored node from the check.
        app.id = 0;
        if (app.isPublic == 1) Share(connection, app);
        return connection.Insert(app);
    });
}

void CustomApps::UpdateCustomApp(const CustomApp& app) {
    databases_.Main().Write([&](storage::Connection& connection) {
        const auto stored = connection.Find<CustomApp>("where id=?", app.id);
        // An unknown id changes nothing and raises no error.
        if (!stored) return;
        // Share and Retire matter only when isPublic changes. They get the stored row, because a
        // save leaves uid and project as they are, whatever `app` holds. Share runs before the
        // save, so a taken uid throws before the row is written.
        if (app.isPublic == 1 && stored->isPublic != 1) Share(connection, *stored);
        if (app.isPublic != 1 && stored->isPublic == 1) Retire(connection, *stored);
        connection.Save(app, "where id=?", app.id);
    });
}

void CustomApps::SetStatus(std::int64_t id, int status) {
    databases_.Main().Write(
        [&](storage::Connection& connection) { connection.Update<CustomApp>("status=? where id=?", status, id); });
}

void CustomApps::DeleteCustomApp(std::int64_t id) {
    databases_.Main().Write([&](storage::Connection& connection) {
        const auto app = connection.Find<CustomApp>("where id=?", id);
        if (!app) return;
        Retire(connection, *app);
        connection.Delete<CustomApp>("where id=?", id);
    });
}

// Works on the caller's connection instead of opening a Write of its own.
void CustomApps::PassOn(storage::Connection& connection) {
    // The project stays the same here and `inherited_from` becomes equal to it, so kOwn still
    // finds the node as the project's own. A node that was inherited before keeps its first
    // origin.
    connection.Update<CustomApp>(kInherited +
                                 "`user`=(select p.`user` from project p where p.uuid=custom_app.project) where " +
                                 accounts::HasLeft("custom_app.project", "custom_app.`user`"));
    // The second step is for public nodes whose project is gone. One from project A moves to the
    // heir's project with `inherited_from` A, so kOwn no longer matches it. Private ones aren't
    // touched, nor are those with an empty project, which belong to all.
    const auto heir = connection.Find<accounts::User>("where name=?", accounts::kBuiltInAdministrator);
    if (heir)
        connection.Update<CustomApp>(
            kInherited +
                "`user`=?, project=? where is_public=1 and project<>'' and project not in (select uuid from project)",
            heir->name, heir->project);
}

// With isPublic 1 the condition on the project holds for every row, so workflows of all projects
// are searched. The uid is looked for in quotes within the document's text, so a longer uid that
// contains it doesn't match.
bool CustomApps::IsUsed(const CustomApp& app) {
    return databases_.Main().Read([&](storage::Connection& connection) {
        return connection
            .Value<std::int64_t>("select 1 from workflow where (project=? or ?=1) and apps like ? escape '!' limit 1",
                                 app.project, app.isPublic, NamedIn(app))
            .has_value();
    });
}

std::optional<CustomApp> CustomApps::GetCustomAppById(std::int64_t id) {
    return databases_.Main().Read(
        [&](storage::Connection& connection) { return connection.Find<CustomApp>("where id=?", id); });
}

std::optional<CustomApp> CustomApps::GetCustomAppByUid(const std::string& project, const std::string& uid) {
    return databases_.Main().Read([&](storage::Connection& connection) {
        auto app = connection.Find<CustomApp>(kOwn, project, uid);
        // With a record but no own node, this returns the empty `app` on purpose: the project's
        // documents meant the node that is gone, and another project's node with that uid must not
        // take its place.
        if (app || connection.Count<DeletedCustomApp>("where uid=? and project=?", uid, project) > 0) return app;
        // `project=?` still matters after kOwn: it finds the nodes that the project inherited from
        // another one.
        return connection.Find<CustomApp>("where uid=? and (project=? or project='' or is_public=1) limit 1", uid,
                                          project);
    });
}

std::optional<CustomApp> CustomApps::GetKnownCustomApp(const std::string& project, const std::string& uid) {
    if (auto app = GetCustomAppByUid(project, uid)) return app;
    const auto deleted = databases_.Main().Read([&](storage::Connection& connection) {
        // The project's own record comes before those that other projects left of shared nodes, so
        // the name is the one that its documents meant.
        return connection.Find<DeletedCustomApp>(
            "where uid=? and (project=? or was_private=0) order by case when project=? then 0 else 1 end limit 1", uid,
            project, project);
    });
    if (!deleted) return std::nullopt;
    // `project` is the asking one, not the one in the record, so IsForeignIn is false for it
    // there. The code stays empty and status 0 marks it as switched off.
    return CustomApp{.uid = uid, .name = deleted->name, .project = project, .status = 0};
}

accounts::Page<CustomApp> CustomApps::GetCustomAppList(const std::string& project, const Query& query,
                                                       std::int64_t limit, std::int64_t offset) {
    const std::string pattern = storage::Containing(query.keyword);
    // The placeholders are filled by position: three times the project for kOffered, then
    // category, status and pattern twice each. Count and Select share this text, so a new
    // condition needs its values in both calls. An empty category or a negative status turns its
    // filter off.
    const std::string matching = "where " + kOffered +
                                 " and (?='' or category=?) and (?<0 or status=?) and (lower(name) like lower(?) "
                                 "escape '!' or lower(description) like lower(?) escape '!')";
    return databases_.Main().Read([&](storage::Connection& connection) {
        return accounts::Page<CustomApp>{
            .total = connection.Count<CustomApp>(matching, project, project, project, query.category, query.category,
                                                 query.status, query.status, pattern, pattern),
            .list = connection.Select<CustomApp>(matching + " order by id desc limit ? offset ?", project, project,
                                                 project, query.category, query.category, query.status, query.status,
                                                 pattern, pattern, limit, offset)};
    });
}

std::vector<CustomApp> CustomApps::GetCustomAppTemplates(const std::string& project) {
    auto apps = databases_.Main().Read([&](storage::Connection& connection) {
        return connection.Select<CustomApp>("where status=1 and " + kOffered + " order by category, name, id", project,
                                            project, project);
    });
    // The project may have inherited one with the uid of its own.
    std::set<std::string> own;
    for (const CustomApp& app : apps)
        if (!app.IsForeignIn(project)) own.insert(app.uid);
    // Both would carry the same uid, and GetCustomAppByUid answers that with the project's own, so
    // the inherited one must not be offered beside it.
    std::erase_if(apps, [&](const CustomApp& app) { return app.IsForeignIn(project) && own.contains(app.uid); });
    return apps;
}

}  // namespace workflows
