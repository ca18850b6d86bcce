/*
 * Takes a matched route and its request to the handler, and turns whatever is thrown on the way
 * into an error response. Serve builds the Call, Prepare fills its Caller, CheckRight holds that
 * Caller against the route's right, and then the handler runs. Prepare learns who asks from a
 * member handed in by the server, from a signature or from a session. Its order matters: texts
 * need the catalogues and the language, and counting needs the address and the owner of the path's
 * project.
 */
#include "api/frame/frame.h"

#include <fmt/format.h>

#include "accounts/accounts.h"
#include "accounts/projects/projects.h"
#include "accounts/rate_limits.h"
#include "accounts/sign_in.h"
#include "accounts/users.h"
#include "api/frame/authentication/cross_origin.h"
#include "api/frame/authentication/signature.h"
#include "base/network/addresses.h"
#include "base/text/values.h"
#include "config/links.h"
#include "config/settings.h"
#include "http/message.h"
#include "state/bundle.h"

namespace api {

namespace {

using base::codes::kLoginVerification;
using base::codes::kPermissionDenied;
using base::codes::kTooManyRequest;

constexpr state::Limit kSignIns{"sign-in", std::chrono::minutes(1), 20};
// Both request limits bear one name, but CountHit uses just one of them, chosen by IsSqlite().
constexpr state::Limit kRequests{"request", std::chrono::seconds(1), 60};
constexpr state::Limit kSharedRequests{"request", std::chrono::seconds(1), 10};  // on a database for many processes

// Decodes no other field: the caller is not known yet, and a parsed form takes many times its size.
std::string FormField(std::string_view form, std::string_view name) {
    // The leading "&" keeps "lang" from matching inside "xlang=". For "a=1&lang=de" it is found at
    // 3, four bytes go, and "lang=de" remains to be parsed. The first field has no "&" before it
    // and is tested separately.
    const std::string start = "&" + std::string(name) + "=";
    if (!form.starts_with(std::string_view(start).substr(1))) {
        const std::size_t found = form.find(start);
        if (found == std::string_view::npos) return {};
        form.remove_prefix(found + 1);
    }
    return std::string(http::Parameters::Parse(form.substr(0, form.find('&'))).Get(name));
}

// A header, else the parameter of a query or of a form.
std::string HeaderOrParameter(const http::Request& request, std::string_view header, std::string_view parameter) {
    // An empty header counts as missing, so the query is asked next, and the body only if it is
    // declared as a form.
    if (const std::string_view value = request.headers.Get(header); !value.empty()) return std::string(value);
    if (const std::string_view value = request.query.Get(parameter); !value.empty()) return std::string(value);
    if (!request.headers.Get("Content-Type").starts_with("application/x-www-form-urlencoded")) return {};
    return FormField(request.body, parameter);
}

struct Name {
    std::string name;
};
BOOST_DESCRIBE_STRUCT(Name, (), (name))

// The account of a request to sign in, "" without one.
std::string NameIn(std::string_view body) try {
    // A body that can't be parsed must not fail here: the name only picks the count for the rate
    // limit, and "" will do for that.
    Name account;
    json::Read(json::Parse(body), account);
    return std::string(base::Trim(account.name));
} catch (const base::Error&) {
    return {};
}

// Several headers of one name count as one list.
std::string Joined(const std::vector<std::string_view>& values) {
    std::string list;
    for (const std::string_view value : values) list.append(list.empty() ? "" : ",").append(value);
    return list;
}

// Where a link to this route leads.
std::string PageOf(const Call& call) {
    std::string page(call.route.flags.linkTo);
    // Encoding keeps a slash inside a value from adding a path segment: "a/b" becomes one segment,
    // a%2Fb.
    for (const std::string& value : call.values) page.append("/").append(http::EncodePercent(value));
    return page;
}

}  // namespace

void Frame::Serve(Routes::Match match, http::Request request, http::Answer answer, http::Headers headers,
                  const Member* member) {
    const bool log = !services_.settings.IsSqlite();
    // The reply is made before anything can throw, so that the catch below always has something to
    // answer with.
    Call call{match.route,
              std::move(match.values),
              std::move(request),
              Reply(std::move(answer), std::move(headers), match.route.path, log, match.route.flags.failures),
              Caller(),
              &services_.state};
    try {
        // A link opened without the Project header is redirected before the caller is identified
        // or counted, and the handler doesn't run.
        if (!call.route.flags.linkTo.empty() && call.request.headers.Get("Project").empty())
            return call.reply.SendRaw(Redirect(config::PublicLink(services_.settings, PageOf(call))));
        Prepare(call, member);
        CheckRight(call);
        // Only what is thrown before the handler returns reaches the catch. Work that goes on
        // later with a copy of the reply must call Fail itself.
        call.route.handler(call);
    } catch (...) {
        call.reply.Fail(std::current_exception());
    }
}

void Frame::Prepare(Call& call, const Member* member) {
    const RouteFlags& flags = call.route.flags;
    Caller& caller = call.caller;
    // Comes first, because Caller::Text and Refusal follow this pointer, and CheckRight uses it
    // for every refusal.
    caller.catalogues = &services_.catalogues;
    caller.secure = IsByHttps(call.request, services_.settings.publicHost);
    caller.clientAddress =
        base::ClientAddress(call.request.peer, services_.settings.trustedProxies,
                            Joined(call.request.headers.All("X-Forwarded-For")), call.request.headers.Get("X-Real-Ip"));
    if (std::string lang = HeaderOrParameter(call.request, "Lang", "lang"); !lang.empty()) caller.lang = lang;
    if (flags.projectInPath) {
        // Such a route must have at least one value in its path. The owner is needed before
        // LimitRate, which counts by it.
        caller.project = call.values.front();
        caller.projectOwner = services_.accounts.projects.GetProjectOwnerFromCache(caller.project);
    }
    if (member) caller.byStranger = member->byStranger;
    // Members return before the rate limit, the signature and the session are looked at: the
    // server vouches for them, and the request's own headers don't name the user.
    if (member && member->forWorkflow) return EnterForWorkflow(caller, *member);
    if (member) {
        // Checked on every request, so that a user disabled in the meantime is stopped at once.
        if (!sessions_.IsEnabled(member->user)) throw base::Error(kPermissionDenied);
        caller.user = member->user;
        EnterProject(call, member->project);
        // A project that is gone would else give way to the personal one.
        if (caller.project != member->project) throw base::Error(kPermissionDenied);
        return;
    }
    // Else a foreign page could sign its visitor in as somebody else, or use up the visitor's attempts.
    if (flags.signIn && IsFromForeignPage(call.request, services_.settings.publicHost))
        throw base::Error(kPermissionDenied, caller.Text("notice_foreign_sign_in", services_.settings.publicHost));
    // Runs before identification, so attempts with a wrong signature count as well. Nothing but
    // the address, the path and a sign-in's account name is known by then.
    LimitRate(call);

    // A signature takes precedence over a session cookie. The key names its own project, so
    // EnterProject isn't called.
    if (!call.request.headers.Get("X-Secret-Id").empty()) return IdentifyBySignature(call);
    if (flags.session != SessionUse::Ignore) IdentifyBySession(call);
    if (!caller.user.empty()) return EnterProject(call, HeaderOrParameter(call.request, "Project", "project"));
    // Turns anonymous callers away from everything but public routes; CheckRight relies on this
    // for Right::Read.
    if (call.route.right != Right::Public)
        throw base::Error(kLoginVerification, config::PublicLink(services_.settings, "/v1/user/login"));
}

void Frame::LimitRate(const Call& call) {
    const bool sign_in = call.route.flags.signIn;
    // Sign-ins are limited everywhere, other requests only in run mode "dev" or on the cloud host.
    if (!sign_in && services_.settings.runMode != "dev" && !services_.settings.isCloudQuenriftHost) return;
    const Caller& caller = call.caller;
    const state::Limits::Hit hit = CountHit(call);
    if (!hit.reached) return;
    // These are kept in the reply's shared state and leave with the error that Serve sends for the
    // exception below. Requests under the limit get none of them.
    call.reply.SetHeader("X-RateLimit-Limit", std::to_string(hit.limit));
    call.reply.SetHeader("X-RateLimit-Remaining", std::to_string(hit.remaining));
    call.reply.SetHeader("X-RateLimit-Reset", std::to_string(hit.reset));
    throw base::Error(
        kTooManyRequest,
        sign_in ? fmt::format("{} too many request (limit:{}):{}", caller.clientAddress, hit.limit, kTooManyRequest)
                : fmt::format("user:{0}, ip:user:{0}, ip:{1}, limit:{2}, msg:{3}", caller.projectOwner,
                              caller.clientAddress, hit.limit, kTooManyRequest));
}

state::Limits::Hit Frame::CountHit(const Call& call) {
    if (call.route.flags.signIn)
        return limits_.Count(kSignIns,
                             services_.accounts.signIn.CallerOf(NameIn(call.request.body), call.caller.clientAddress));
    // The callers of such a path share one count, wherever they are.
    const std::string& user = call.caller.projectOwner;
    // The owner is "" unless the path names a project, since nobody is identified yet. A match
    // counts under a key such as "ann-/v1/x", with the period and limit stored for it.
    if (const auto own = services_.accounts.rateLimits.Find(user, call.request.path))
        return limits_.Count({"user", std::chrono::seconds(own->period), own->limit}, user + "-" + own->api);
    // Everybody else is counted by network rather than by single address.
    return limits_.Count(services_.settings.IsSqlite() ? kRequests : kSharedRequests,
                         base::NetworkOf(call.caller.clientAddress));
}

void Frame::IdentifyBySignature(Call& call) {
    const accounts::ApiKey key = VerifyApiKeySignature(call.request, services_.accounts.apiKeys);
    // A key can outlast its user's right to sign in, so the user is checked too. The caller's
    // fields are filled only after both checks; `session` stays empty, so IsPerson() is false.
    if (!sessions_.IsEnabled(key.user)) throw base::Error(kPermissionDenied, "invalid or disabled secret_id");
    call.caller.byApiKey = true;
    call.caller.user = key.user;
    call.caller.project = key.project;
    call.caller.projectOwner = services_.accounts.projects.GetProjectOwnerFromCache(key.project);
    call.caller.projectPermission = accounts::permissions::kSigned;
}

void Frame::IdentifyBySession(Call& call) {
    const std::string session = Sessions::ReadCookie(call.request);
    // A missing cookie, a foreign page and an unknown session are no errors here. The caller stays
    // anonymous, and Prepare decides whether the route allows that.
    if (session.empty() || IsFromForeignPage(call.request, services_.settings.publicHost)) return;
    const auto user = sessions_.FindUser(session);
    if (!user) return;
    // Windows of a browser share a cookie, and in another one somebody else may have signed in meanwhile.
    const std::string_view wanted = call.request.headers.Get("User");
    // The header is percent-encoded: "a%40b" matches the user "a@b". Sign-in routes are exempt,
    // since there the cookie may still belong to whoever was signed in before.
    if (!call.route.flags.signIn && !wanted.empty() && http::DecodePercent(wanted) != *user)
        throw base::Error(kLoginVerification, config::PublicLink(services_.settings, "/v1/user/login"));
    call.caller.session = session;
    call.caller.user = *user;
    if (call.route.flags.session == SessionUse::Renew) Sessions::SendCookie(session, call.caller.secure, call.reply);
}

void Frame::EnterProject(Call& call, const std::string& named) {
    // Without a name the caller keeps the project of the path, if there is one, and has no
    // membership word.
    if (call.route.flags.signIn || named.empty()) return;

    Caller& caller = call.caller;
    auto place = services_.accounts.projects.Enter(named, caller.user);
    if (!place) throw base::Error(kPermissionDenied);
    // The uuid comes from the place found, not from `named`, because Enter can answer with another
    // project than the one asked for. Prepare compares the two for members.
    caller.project = std::move(place->project.uuid);
    caller.projectOwner = std::move(place->project.user);
    caller.projectPermission = std::move(place->membership.permission);
}

// It was decided who that is, and a project's workflows go on when its owner may not sign in any more.
void Frame::EnterForWorkflow(Caller& caller, const Member& member) {
    // Membership isn't looked up here as in EnterProject, so the permission below is a fixed word.
    // Only a missing project is refused.
    auto project = services_.accounts.projects.GetProjectByUuid(member.project);
    if (!project) throw base::Error(kPermissionDenied);
    caller.user = member.user;
    caller.project = std::move(project->uuid);
    caller.projectOwner = std::move(project->user);
    caller.projectPermission = accounts::permissions::kWrite;
}

void Frame::CheckRight(const Call& call) {
    const auto allowed = [&] {
        switch (call.route.right) {
            case Right::Public:
            // Nothing more to ask: Prepare has already refused those who came without member,
            // signature or session.
            case Right::Read: return true;
            // A program with the project's key has a user as well, so the user's name alone
            // wouldn't tell it apart.
            case Right::SignedIn: return !call.caller.byApiKey;
            case Right::Write: return call.caller.MayWrite();
            case Right::Administrator:
                return !call.caller.byApiKey && services_.accounts.users.IsAdministrator(call.caller.user);
        }
        // A value outside the enumeration is refused.
        return false;
    };
    if (!allowed()) throw call.caller.Refusal(kPermissionDenied, "notice_permission_deny");
}

}  // namespace api
