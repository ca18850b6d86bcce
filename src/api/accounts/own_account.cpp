/*
 * Signs people in by password and out again, and lets them see their summary and change their
 * password and language. RegisterSignIn puts one of two handlers on the login route, by whether
 * GitHub sign-in is set up. A password login checks name and password, stores the language, starts
 * the session and answers with the default project. The other routes go by caller.user and take no
 * account name from the request.
 */
#include "api/accounts/own_account.h"

#include "accounts/accounts.h"
#include "accounts/languages.h"
#include "accounts/projects/projects.h"
#include "accounts/sign_in.h"
#include "accounts/users.h"
#include "api/accounts/account.h"
#include "api/frame/authentication/sessions.h"
#include "api/frame/routes.h"
#include "base/text/values.h"

namespace api {

namespace {

using base::codes::kInternal;
using base::codes::kInvalidParams;
using base::codes::kPermissionDenied;

constexpr struct {
    const char* author;
    const char* email;
} kMaker = {"Quenrift", ""};

struct SignInRequest {
    std::string name;
    std::string password;
    std::string lang;
};
BOOST_DESCRIBE_STRUCT(SignInRequest, (), (name, password, lang))

struct SignedIn {
    std::string user;
    std::string defaultProjectUuid;
    std::string defaultProjectName;
};
BOOST_DESCRIBE_STRUCT(SignedIn, (), (user, defaultProjectUuid, defaultProjectName))

struct Summary {
    std::string user;
    std::string nickname;
    std::string logo;
    bool defaultPwd = false;
    std::string author = kMaker.author;
    std::string email = kMaker.email;
    std::string edition;
    std::string role;
    std::string defaultProjectUuid;
    std::string defaultProjectName;
    bool cloudFunctions = false;  // the server can run code there
    bool hasPassword = false;     // with which this person signs in
    bool mayDeleteAccounts = false;
};
BOOST_DESCRIBE_STRUCT(Summary, (),
                      (user, nickname, logo, defaultPwd, author, email, edition, role, defaultProjectUuid,
                       defaultProjectName, cloudFunctions, hasPassword, mayDeleteAccounts))

struct NewPassword {
    std::string oldPassword;
    std::string newPassword;
    std::string passwordAgain;
};
BOOST_DESCRIBE_STRUCT(NewPassword, (), (oldPassword, newPassword, passwordAgain))

struct Language {
    std::string lang;
};
BOOST_DESCRIBE_STRUCT(Language, (), (lang))

}  // namespace

void OwnAccountApi::Register(Routes& routes) {
    RegisterSignIn(routes);

    routes.Post("/user/logout", [this](const Caller& caller, const Reply& reply) {
        sessions_.SignOut(caller, reply);
        return Empty();
    });

    routes.Post("/user/info", Right::Read, [this](const Caller& caller) {
        const auto user = accounts_.users.GetUser(caller.user);
        if (!user) throw base::Error(kInvalidParams, "[" + caller.user + "] " + caller.Text("user_not_exist"));
        // Without a project in the call, the default one is shown. The answer's fields say default
        // in both cases and stay empty if no project is found.
        const auto project = caller.project.empty() ? accounts_.projects.GetDefaultProject(caller.user)
                                                    : accounts_.projects.GetProjectByUuid(caller.project);
        // "Sass" takes both a redisIp and GitHub sign-in; one alone still gives "Community". With
        // GitHub sign-in, hasPassword is false even if a password is stored, because the login
        // route refuses passwords then.
        return Ok(Summary{
            .user = user->name,
            .nickname = user->nickname,
            .logo = user->logo,
            .defaultPwd = accounts_.users.HasInitialPassword(*user),
            .edition = !settings_.redisIp.empty() && settings_.HasGithubSignIn() ? "Sass" : "Community",
            .role = user->role,
            .defaultProjectUuid = project ? project->uuid : "",
            .defaultProjectName = project ? project->name : "",
            .cloudFunctions = settings_.enableServerless,
            .hasPassword = !settings_.HasGithubSignIn() && !user->password.empty(),
            .mayDeleteAccounts = MayDeleteAccounts(settings_, accounts_.users, user->name),
        });
    });

    routes.Post("/user/modify_password", Body::JsonWithCause, [this](const Caller& caller, const NewPassword& request) {
        // This and the checks below come before the update, so a refusal by one of them leaves the
        // old password in place.
        if (!caller.OwnsProject()) throw caller.Refusal(kPermissionDenied, "notice_not_project_owner");
        if (request.newPassword != request.passwordAgain)
            throw caller.Refusal(kInvalidParams, "notice_password_not_equal");
        const auto user = accounts_.users.GetUser(caller.user);
        // A missing account and a wrong old password get the same answer.
        if (!user || !accounts_.users.HasPassword(*user, request.oldPassword))
            throw base::Error(kInternal, std::string(kInternal), "old password not right");
        if (!base::CheckPasswordLever(request.newPassword))
            throw caller.Refusal(kInvalidParams, "invalid_request_param", "weak password");
        accounts_.users.UpdatePassword(caller.user, request.newPassword);
        // Comes after the update: if that throws, the sessions aren't touched.
        sessions_.KeepAfterNewPassword(caller);
        return Ok();
    });

    routes.Post("/user/modify_language", [this](const Caller& caller, const Language& request) {
        accounts_.languages.SetLanguage(caller.user, request.lang);
        return Ok();
    });
}

void OwnAccountApi::RegisterSignIn(Routes& routes) {
    const RouteOptions options{Right::Public, {.signIn = true}};
    // Decided once, when the routes are registered, not at each login. The route exists in both
    // cases, so a client gets a reason instead of an unknown address.
    if (settings_.HasGithubSignIn()) {
        routes.Post("/user/login", options, []() -> Result {
            throw base::Error(kPermissionDenied, std::string(kPermissionDenied), "people sign in with GitHub here");
        });
        // Keeps the password handler from being registered on the same path.
        return;
    }
    routes.Post("/user/login", options, [this](const Caller& caller, const SignInRequest& request, const Reply& reply) {
        // Spaces around the name are dropped, while the password is passed on as typed.
        const accounts::User user =
            accounts_.signIn.CheckPassword(base::Trim(request.name), request.password, caller.clientAddress);
        // Takes the name from the account, not from the request. A login without a language sets
        // "en".
        accounts_.languages.SetLanguage(user.name, request.lang.empty() ? "en" : request.lang);
        sessions_.SignIn(user, caller, reply);
        const auto project = accounts_.projects.GetDefaultProject(user.name);
        // A default project that is missing or has no name is shown as kPersonalProject; its uuid
        // is given whenever the project exists. /user/info answers with the stored name instead,
        // even an empty one.
        const bool named = project && !project->name.empty();
        return Ok(SignedIn{
            .user = user.name,
            .defaultProjectUuid = project ? project->uuid : "",
            .defaultProjectName = named ? project->name : std::string(accounts::kPersonalProject),
        });
    });
}

}  // namespace api
