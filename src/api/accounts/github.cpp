/*
 * Signs people in with GitHub by the OAuth code flow. The login route sends the browser to GitHub
 * with a random state that is also kept in a cookie. GitHub sends the browser back to the
 * callback, which compares both states and hands the code to SignIn. That trades the code for a
 * token, asks GitHub who the person is, finds or makes the account in AccountOf, and starts the
 * session before it redirects to publicHost. Login and callback both refuse while GitHub sign-in
 * isn't set up.
 */
#include "api/accounts/github.h"

#include <fmt/format.h>

#include "accounts/users.h"
#include "api/frame/authentication/sessions.h"
#include "api/frame/routes.h"
#include "base/crypto/crypto.h"
#include "base/log/log.h"
#include "config/settings.h"
#include "http/client/client.h"

namespace api {

using base::codes::kInternal;
using base::codes::kInvalidParams;

namespace {

constexpr char kStateCookie[] = "quenrift_github";
constexpr std::size_t kStateBytes = 16;
constexpr std::chrono::seconds kTimeout{10};

struct Token {
    std::string accessToken;

    static constexpr json::Keys kJsonKeys = json::Keys::Snake;
};
BOOST_DESCRIBE_STRUCT(Token, (), (accessToken))

struct GithubUser {
    std::int64_t id = 0;
    std::string login;
    std::string email;
    std::string avatarUrl;
    std::string htmlUrl;

    static constexpr json::Keys kJsonKeys = json::Keys::Snake;
};
BOOST_DESCRIBE_STRUCT(GithubUser, (), (id, login, email, avatarUrl, htmlUrl))

template <class T>
T Fetch(http::Client& client, std::string url, const std::string& authorization = {}) {
    http::Outgoing request{.url = std::move(url), .timeLimit = kTimeout, .sizeLimit = 1 << 20};
    // GitHub's token endpoint answers form-encoded text unless JSON is asked for, and its API
    // refuses requests without a User-Agent.
    request.headers.Add("Accept", "application/json");
    request.headers.Add("User-Agent", "quenrift");
    if (!authorization.empty()) request.headers.Add("Authorization", authorization);
    T record;
    json::Read(json::Parse(client.Send(request).body), record);
    return record;
}

// 16 bytes make 32 lowercase hex digits. A cookie of another form is replaced, as the state goes
// unescaped into the address and the Set-Cookie header.
bool IsState(std::string_view text) {
    return text.size() == 2 * kStateBytes && text.find_first_not_of("0123456789abcdef") == text.npos;
}

// It is made at the first time, and then belongs to the number: GitHub gives the name to others after a renaming.
accounts::User AccountOf(accounts::Users& users, const Caller& caller, const GithubUser& person) {
    const std::string name = "gh_" + person.login;
    // Also catches the empty person that SignIn passes when GitHub gave no token: its id is 0.
    if (person.id <= 0 || person.login.empty() || !accounts::Users::IsValidName(name))
        base::ThrowInvalid("fail to get github name");
    // The number goes first, so somebody who renames from "ann" to "bea" keeps the account gh_ann.
    if (auto known = users.GetUserByGithubNumber(person.id)) return *std::move(known);

    if (users.GetUser(name)) {
        users.BindToGithub(name, person.id);  // made by an administrator, or before numbers were stored
    } else {
        users.AddOrUpdateUser({.name = name,
                               .nickname = person.login,
                               .email = person.email,
                               .enabled = true,
                               .githubId = person.login,
                               .githubNumber = person.id,
                               .logo = person.avatarUrl,
                               .remark = person.htmlUrl});
        base::log::Warning("GitHub user {} has an account now", person.login);
    }
    // Looked up by number once more: if the account of that name isn't bound to this number, the
    // person is refused instead of getting into it.
    auto own = users.GetUserByGithubNumber(person.id);
    if (!own) throw caller.Refusal(base::codes::kPermissionDenied, "notice_github_name_taken");
    return *std::move(own);
}

}  // namespace

void GithubApi::Register(Routes& routes) {
    const auto login = [this](const Caller& caller, const http::Request& request, const Reply& reply) {
        NeedSetting();
        // The cookie binds GitHub's answer to this browser, so that nobody signs others in under a foreign name. Its
        // tabs share it: one that opens the sign-in page must not spoil the way back of another.
        std::string state(request.Cookie(kStateCookie));
        if (!IsState(state)) state = base::RandomHex(kStateBytes);
        http::Response response = Redirect(fmt::format(
            "{}/login/oauth/authorize?client_id={}&redirect_uri={}&state={}", settings_.githubUrl,
            http::EncodePercent(settings_.githubClientId), http::EncodePercent(settings_.githubCallback), state));
        // Leaves ten minutes for the way to GitHub and back. Lax is needed because the way back
        // starts at a foreign site, where browsers would withhold a Strict cookie. Over plain HTTP
        // they could drop a Secure one.
        response.headers.Add("Set-Cookie", fmt::format("{}={}; Path=/v1/auth/github; Max-Age=600; HttpOnly; "
                                                       "SameSite=Lax{}",
                                                       kStateCookie, state, caller.secure ? "; Secure" : ""));
        reply.SendRaw(std::move(response));
    };
    routes.Get("/auth/github/login", Right::Public, login);

    const auto callback = [this](const Caller& caller, const http::Request& request, const Reply& reply) {
        NeedSetting();
        const std::string_view state = request.Cookie(kStateCookie);
        // Without the first test, a callback with neither cookie nor state would come down to
        // comparing two empty texts.
        if (state.empty() || !base::SameSecret(state, request.query.Get("state")))
            base::ThrowInvalid("github oauth error");
        SignIn(caller, request.query.Get("code"), reply);
    };
    const RouteOptions options{Right::Public, {.signIn = true}};
    routes.Get("/auth/github/callback", options, callback);
    routes.Post("/auth/github/callback", options, callback);
}

// Asked at each request, since the routes are registered even when the setting is missing.
void GithubApi::NeedSetting() const {
    if (!settings_.HasGithubSignIn()) base::ThrowInvalid("NOT ENABLE");
}

void GithubApi::SignIn(const Caller& caller, std::string_view code, const Reply& reply) {
    Token token;
    try {
        token =
            Fetch<Token>(client_, fmt::format("{}/login/oauth/access_token?client_id={}&client_secret={}&code={}",
                                              settings_.githubUrl, http::EncodePercent(settings_.githubClientId),
                                              http::EncodePercent(settings_.githubSecrets), http::EncodePercent(code)));
    } catch (const base::Error& error) {
        // A failure while trading the code counts as internal, one while asking for the person,
        // below, as invalid parameters. The cause goes along in both.
        throw base::Error(kInternal, std::string(kInternal), error.what());
    }
    GithubUser person;
    try {
        // GitHub refuses a code by an answer without a token.
        if (!token.accessToken.empty())
            person = Fetch<GithubUser>(client_, settings_.githubApiUrl + "/user", "token " + token.accessToken);
    } catch (const base::Error& error) {
        throw base::Error(kInvalidParams, "github oauth error", error.what());
    }
    const accounts::User user = AccountOf(users_, caller, person);
    // GitHub vouches for the person, not for the account here, so a disabled one has to be stopped
    // before a session exists.
    if (!user.enabled) throw base::Error(base::codes::kPermissionDenied);
    sessions_.SignIn(user, caller, reply);
    reply.SendRaw(Redirect(settings_.publicHost));
}

}  // namespace api
