/*
 * Serves the project routes: listing, creating, renaming, removing a member, and inviting through
 * links. Projects and memberships are read and changed through projects_, while an invitation
 * exists only in the cache, as a token that leads to a project's uuid and the time the link was
 * made. Removing a member leaves a second cache entry for that project with the time of the
 * removal. Both invitation routes go through find_invited, which compares the two times, so that a
 * removal also cancels the links made before it.
 */
#include "api/accounts/project.h"

#include <fmt/format.h>

#include "accounts/data_owners.h"
#include "accounts/projects/members_at_work.h"
#include "accounts/projects/projects.h"
#include "api/frame/paging.h"
#include "api/frame/routes.h"
#include "base/crypto/crypto.h"
#include "base/text/characters.h"
#include "base/text/values.h"
#include "config/links.h"
#include "state/cache.h"

namespace api {

namespace {

using base::codes::kInvalidParams;
using base::codes::kNotExist;

// Invitations and removal marks share this lifetime. A mark that expired sooner than the links
// made before it would let such a link work again.
constexpr std::int64_t kInvitationSeconds = 180;

struct ProjectName {
    std::string uuid;
    std::string name;
};
BOOST_DESCRIBE_STRUCT(ProjectName, (), (uuid, name))

struct Uuid {
    std::string uuid;
};
BOOST_DESCRIBE_STRUCT(Uuid, (), (uuid))

struct Member {
    std::string uuid;
    std::string member;
};
BOOST_DESCRIBE_STRUCT(Member, (), (uuid, member))

struct Invitation {
    std::string user;
    std::string project;
    std::string token;
};
BOOST_DESCRIBE_STRUCT(Invitation, (), (user, project, token))

struct ListedProject : accounts::DisplayProject {
    bool mayWrite = false;   // for the caller
    bool isUnnamed = false;  // as in its title
};
BOOST_DESCRIBE_STRUCT(ListedProject, (accounts::DisplayProject), (mayWrite, isUnnamed))

std::string InvitationKey(const std::string& token) { return "invite_url#" + token; }
// Its value is the time at which somebody was last removed: links from before it count no more.
std::string RemovalKey(const std::string& project) { return "member_removed#" + project; }
// Link and removal times both come from here, so comparing them is sound whatever the unit.
std::int64_t Milliseconds() { return base::Now().time_since_epoch().count(); }

// A name of nothing but blanks is refused, and the result is trimmed before it is composed, so
// callers must use it instead of request.name.
std::string NameOf(const ProjectName& request, const Caller& caller) {
    const std::string_view name = base::Trim(request.name);
    if (name.empty()) throw caller.Refusal(kInvalidParams, "invalid_request_param");
    return base::Composed(name);
}

}  // namespace

void ProjectApi::Register(Routes& routes) {
    routes.Post("/project/list", [this](const Caller& caller, const ListRequest&) {
        std::vector<ListedProject> list;
        for (const auto& project : projects_.GetProjectList(caller.user)) {
            // MayWrite answers from the owner and permission that a Caller carries, and those
            // belong to the project the request works in. A copy with both replaced gives the
            // answer for the listed project. Without a membership row the permission is empty.
            Caller member = caller;
            member.projectOwner = project.user;
            const auto membership = projects_.GetProjectMemberRow(project.uuid, caller.user);
            member.projectPermission = membership ? membership->permission : "";
            list.push_back(
                {projects_.Display(project), member.MayWrite(), accounts::Projects::TitleOf(project).isUnnamed});
        }
        return List(static_cast<std::int64_t>(list.size()), list);
    });

    routes.Post("/project/create", [this](const Caller& caller, const ProjectName& request) {
        const std::string name = NameOf(request, caller);
        // This asks about the project that the request works in, as the new one doesn't exist yet.
        if (!caller.OwnsProject())
            throw base::Error(kInvalidParams,
                              caller.Text("notice_only_owner_has_project_creation", caller.projectOwner));
        return Ok(Uuid{projects_.CreateProject(caller.user, name)});
    });

    routes.Post("/project/modify_name", [this](const Caller& caller, const ProjectName& request) {
        const std::string name = NameOf(request, caller);
        const auto project = OwnProject(caller, request.uuid);
        if (!caller.OwnsProject()) throw caller.Refusal(kInvalidParams, "notice_only_owner_has_modify_permission");
        projects_.ModifyProjectName(project.uuid, name);
        return Ok();
    });

    routes.Post("/project/delete_member", [this](const Caller& caller, const Member& request) {
        const auto project = OwnProject(caller, request.uuid);
        // Only the default project keeps its owner as a member; the test comes before the one for
        // ownership, so this message wins when both apply.
        if (project.isDefault && request.member == project.user)
            throw caller.Refusal(kInvalidParams, "notice_can_not_delete_yourself_personal_project");
        if (!caller.OwnsProject()) throw caller.Refusal(kInvalidParams, "notice_only_owner_has_delete_permission");
        // The mark is written before the row is deleted. The other way round, somebody just
        // removed could rejoin through an old link in the moment between the two steps.
        cache_.SetCacheValue(RemovalKey(project.uuid), std::to_string(Milliseconds()), kInvitationSeconds);
        projects_.DeleteProjectMember(project.uuid, request.member);
        // Both calls follow the deletion, so that they work from the members that are left.
        at_work_.Recheck();
        data_.Follow();
        return Ok();
    });

    routes.Post("/project/createInviteUrl", [this](const Caller& caller, const Uuid& request) {
        if (!caller.OwnsProject()) throw caller.Refusal(kInvalidParams, "notice_only_owner_has_invitation");
        const auto project = OwnProject(caller, request.uuid);
        // The fresh UUID makes each token different, so a new link doesn't replace earlier ones,
        // which stay valid until they expire.
        const std::string token = base::MD5(caller.user + "/" + base::UUID());
        // The value is the uuid, a space and the time, such as "p1 5000". find_invited relies on
        // this order and on a uuid having no space.
        cache_.SetCacheValue(InvitationKey(token), fmt::format("{} {}", project.uuid, Milliseconds()),
                             kInvitationSeconds);
        return Ok(json::Object{
            {"url", config::PublicLink(settings_, "/v1/project/invite_url/" + http::EncodePercent(caller.user) + "/" +
                                                      project.uuid + "/" + token)}});
    });

    // Shared by the route that shows an invitation and the one that accepts it, so both refuse the
    // same links. The project and user in the link come from outside: the project must match the
    // one kept with the token, and the user must lead to that project in the lookup. The lambda is
    // copied into both handlers, as it would otherwise end with Register.
    const auto find_invited = [this](const Caller& caller, const Invitation& link) {
        const auto invited = cache_.GetCacheValueString(InvitationKey(link.token));
        if (!invited) throw caller.Refusal(kInvalidParams, "notice_link_expired");
        const std::string uuid = invited->substr(0, invited->find(' '));
        if (uuid != link.project) throw caller.Refusal(kInvalidParams, "notice_invalid_link");
        auto project = projects_.GetProjectByUuidAndUser(uuid, link.user);
        if (!project) throw base::Error(kNotExist);
        // Without a mark the removal time counts as 0, which any link is later than.
        const std::string removal = cache_.GetCacheValueString(RemovalKey(uuid)).value_or("0");
        // From "p1 5000" this reads " 5000", whose leading space stoll skips. A removal at 5000 or
        // later cancels the link, one at 4999 doesn't; equal times count as cancelled because
        // their order can't be told.
        if (std::stoll(invited->substr(uuid.size())) <= std::stoll(removal))
            throw caller.Refusal(kInvalidParams, "notice_link_expired");
        return *std::move(project);
    };

    // Shows the project's title and adds nobody.
    routes.Post("/project/invitation", [find_invited](const Caller& caller, const Invitation& link) {
        return Ok(accounts::Projects::TitleOf(find_invited(caller, link)));
    });

    // Whoever accepts before the link expires joins as a reader. Whoever only follows it is asked first, by the editor.
    routes.Get("/project/invite_url/:user/:project/:token", {Right::SignedIn, {.getActs = true, .linkTo = "/#/invite"}},
               [this, find_invited](const Caller& caller, const Invitation& link) {
                   // The invitation is checked again here, since it may have expired or been
                   // cancelled after it was shown.
                   const accounts::Project project = find_invited(caller, link);
                   projects_.AddProjectMember(project.uuid, caller.user, accounts::permissions::kRead);
                   return Ok(json::Object{{"msg", caller.Text("notice_join_project_success")}});
               });
}

// A project that the caller owns, whichever one the request works in.
accounts::Project ProjectApi::OwnProject(const Caller& caller, const std::string& uuid) {
    // A uuid that leads nowhere and one that the lookup doesn't give this user get the same error.
    auto project = projects_.GetProjectByUuidAndUser(uuid, caller.user);
    if (!project) throw base::Error(kNotExist);
    return std::move(*project);
}

}  // namespace api
