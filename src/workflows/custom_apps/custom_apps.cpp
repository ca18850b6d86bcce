#include "workflows/custom_apps/custom_apps.h"

#include "accounts/projects/project.h"
#include "accounts/user.h"
#include "storage/database.h"

namespace workflows {
namespace {

const std::string kVisible = "(project=? or project='' or is_public=1)";
// Stands first: MySQL gives a column the values that those before it have just got.
const std::string kInherited = "inherited_from=case when inherited_from='' then project else inherited_from end, ";

}  // namespace

std::int64_t CustomApps::AddCustomApp(CustomApp app) {
    return databases_.Main().Write([&](storage::Connection& connection) {
        if (connection.Count<DeletedCustomApp>("where uid=? and project<>?", app.uid, app.project) > 0)
            throw storage::DuplicateKey("another project has deleted a node with the uid " + app.uid);
        app.id = 0;
        return connection.Insert(app);
    });
}

void CustomApps::UpdateCustomApp(const CustomApp& app) {
    databases_.Main().Write([&](storage::Connection& connection) { connection.Save(app, "where id=?", app.id); });
}

void CustomApps::SetStatus(std::int64_t id, int status) {
    databases_.Main().Write(
        [&](storage::Connection& connection) { connection.Update<CustomApp>("status=? where id=?", status, id); });
}

void CustomApps::DeleteCustomApp(std::int64_t id, const std::string& project, const std::string& user) {
    databases_.Main().Write([&](storage::Connection& connection) {
        const auto app = connection.Find<CustomApp>("where id=? and project=? and `user`=?", id, project, user);
        if (!app) return;
        connection.Delete<CustomApp>("where id=?", id);
        connection.Delete<DeletedCustomApp>("where uid=?", app->uid);
        DeletedCustomApp deleted{.uid = app->uid, .project = project};
        connection.Insert(deleted);
    });
}

void CustomApps::PassOn(storage::Connection& connection) {
    connection.Update<CustomApp>(kInherited +
                                 "`user`=(select p.`user` from project p where p.uuid=custom_app.project) where " +
                                 accounts::HasLeft("custom_app.project", "custom_app.`user`"));
    const auto heir = connection.Find<accounts::User>("where name=?", accounts::kBuiltInAdministrator);
    if (heir)
        connection.Update<CustomApp>(
            kInherited +
                "`user`=?, project=? where is_public=1 and project<>'' and project not in (select uuid from project)",
            heir->name, heir->project);
}

std::optional<CustomApp> CustomApps::GetCustomAppById(std::int64_t id) {
    return databases_.Main().Read(
        [&](storage::Connection& connection) { return connection.Find<CustomApp>("where id=?", id); });
}

std::optional<CustomApp> CustomApps::GetCustomAppByUid(const std::string& uid) {
    return databases_.Main().Read(
        [&](storage::Connection& connection) { return connection.Find<CustomApp>("where uid=?", uid); });
}

bool CustomApps::IsUsable(const std::string& uid, const std::string& project) {
    const auto app = GetCustomAppByUid(uid);
    return app && app->status == 1 && app->IsVisibleIn(project);
}

accounts::Page<CustomApp> CustomApps::GetCustomAppList(const std::string& project, const Query& query,
                                                       std::int64_t limit, std::int64_t offset) {
    const std::string pattern = storage::Containing(query.keyword);
    const std::string matching = "where " + kVisible +
                                 " and (?='' or category=?) and (?<0 or status=?) and (lower(name) like lower(?) "
                                 "escape '!' or lower(description) like lower(?) escape '!')";
    return databases_.Main().Read([&](storage::Connection& connection) {
        return accounts::Page<CustomApp>{
            .total = connection.Count<CustomApp>(matching, project, query.category, query.category, query.status,
                                                 query.status, pattern, pattern),
            .list = connection.Select<CustomApp>(matching + " order by id desc limit ? offset ?", project,
                                                 query.category, query.category, query.status, query.status, pattern,
                                                 pattern, limit, offset)};
    });
}

std::vector<CustomApp> CustomApps::GetCustomAppTemplates(const std::string& project) {
    return databases_.Main().Read([&](storage::Connection& connection) {
        return connection.Select<CustomApp>("where status=1 and " + kVisible + " order by category, name, id", project);
    });
}

}  // namespace workflows
