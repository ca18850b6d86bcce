#pragma once

#include <functional>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <type_traits>
#include <utility>
#include <vector>

#include "api/frame/caller.h"
#include "api/frame/reply.h"
#include "api/frame/request_record.h"
#include "api/frame/versioned_save.h"
#include "http/message.h"

// The table of all routes. A family of routes registers its handlers like this:
//
//     void RoleApi::Register(Routes& routes) {
//         routes.Post("/role/delete", Right::Administrator, [this](const RoleId& request) {
//             roles_.DeleteRole(request.id);
//             return Ok();
//         });
//     }
//
// A handler names what it needs as arguments, in any order: the Caller, a record that is read from the request, the
// http::Request itself, a VersionedSave for what people save as a whole, and a Reply when it answers by itself. What it
// throws is answered by the frame.
namespace api {

// Who may call a route; tested before the request is read. A project's API key passes only Public, Read and Write.
enum class Right {
    Public,         // anybody, also without signing in
    SignedIn,       // a person with a session: accounts, roles, memberships, and whatever names no right
    Read,           // may see what belongs to the project
    Write,          // may change what belongs to the project
    Administrator,  // of the whole server
};

enum class SessionUse {
    Renew,   // finds the user, and prolongs the cookie
    Read,    // finds the user
    Ignore,  // the handler checks callers by itself; no user, no project
};

struct RouteFlags {
    SessionUse session = SessionUse::Renew;
    bool signIn = false;         // counts as an attempt to sign in; no project
    bool projectInPath = false;  // the first parameter of the path names the project
    FailureStatus failures = FailureStatus::Always200;
    // Whether somebody takes the body of such a request. Without it, a public route takes only http::kSmallBodyLimit.
    std::function<bool(const http::Request& head)> largeBody = {};
    bool forPages = false;  // pages of every origin may call it, as other programs do
    bool getActs = false;   // its GET changes something
    // Such as "/#/invite": a GET without the header "Project", which neither a link nor an image can send, only leads
    // to this page of the editor, with the parameters of the path.
    std::string_view linkTo = {};
};

struct Call;

struct Route {
    std::string method;
    std::string path;  // "/v1/project/invite_url/:user/:project/:token"
    Right right = Right::SignedIn;
    Body body = Body::Json;
    RouteFlags flags;
    std::function<void(Call&)> handler;
    std::vector<std::string> parameters;  // names, in their order
};

// One request on its way through the frame.
struct Call {
    const Route& route;
    std::vector<std::string> values;  // of the route's parameters
    http::Request request;
    Reply reply;
    Caller caller;
    state::Bundle* state = nullptr;
};

// How a route differs from the usual: its right, the way to read its body, its flags.
struct RouteOptions {
    RouteOptions() = default;
    RouteOptions(Right right, Body body = Body::Json) : right(right), body(body) {}
    RouteOptions(Right right, RouteFlags flags) : right(right), flags(std::move(flags)) {}
    RouteOptions(Body body) : body(body) {}
    Right right = Right::SignedIn;
    Body body = Body::Json;
    RouteFlags flags;
};

class Routes {
public:
    Routes();
    ~Routes();

    // Paths are relative to "/v1"; a segment ":name" takes any one segment. Throws std::logic_error for a second
    // handler of the same method and path.
    template <class Function>
    void Get(std::string_view path, RouteOptions options, Function handler) {
        Add("GET", path, std::move(options), Bind(std::move(handler), &Function::operator()));
    }
    template <class Function>
    void Post(std::string_view path, RouteOptions options, Function handler) {
        Add("POST", path, std::move(options), Bind(std::move(handler), &Function::operator()));
    }
    template <class Function>
    void Put(std::string_view path, RouteOptions options, Function handler) {
        Add("PUT", path, std::move(options), Bind(std::move(handler), &Function::operator()));
    }
    template <class Function>
    void Delete(std::string_view path, RouteOptions options, Function handler) {
        Add("DELETE", path, std::move(options), Bind(std::move(handler), &Function::operator()));
    }
    template <class Function>
    void Get(std::string_view path, Function handler) {
        Get(path, RouteOptions(), std::move(handler));
    }
    template <class Function>
    void Post(std::string_view path, Function handler) {
        Post(path, RouteOptions(), std::move(handler));
    }
    template <class Function>
    void Put(std::string_view path, Function handler) {
        Put(path, RouteOptions(), std::move(handler));
    }
    template <class Function>
    void Delete(std::string_view path, Function handler) {
        Delete(path, RouteOptions(), std::move(handler));
    }

    struct Match {
        const Route& route;
        std::vector<std::string> values;
    };
    // Compares the decoded path as it stands: case counts, and so does a "/" at the end. HEAD leads to what GET reads;
    // public routes and those whose GET acts have none.
    std::optional<Match> Find(std::string_view method, std::string_view path) const;
    // "POST /v1/user/login" and the like, in the order of registration.
    const std::vector<std::string>& PublicRoutes() const { return public_routes_; }

private:
    struct Node;

    void Add(std::string_view method, std::string_view path, RouteOptions options, std::function<void(Call&)> handler);

    template <class Function, class Returned, class... Arguments>
    static std::function<void(Call&)> Bind(Function function, Returned (Function::*)(Arguments...) const) {
        return [function = std::move(function)](Call& call) {
            if constexpr (std::is_void_v<Returned>) function(Argument<std::remove_cvref_t<Arguments>>(call)...);
            else call.reply.Send(function(Argument<std::remove_cvref_t<Arguments>>(call)...));
        };
    }
    template <class T>
    static decltype(auto) Argument(Call& call) {
        if constexpr (std::is_same_v<T, Caller>) return std::as_const(call.caller);
        else if constexpr (std::is_same_v<T, http::Request>) return std::as_const(call.request);
        else if constexpr (std::is_same_v<T, Reply>) return std::as_const(call.reply);
        else if constexpr (std::is_same_v<T, VersionedSave>)
            return VersionedSave(*call.state, call.caller, ReadRecord<Replaced>(call).version);
        else return ReadRecord<T>(call);
    }

    std::map<std::string, std::unique_ptr<Node>, std::less<>> methods_;
    std::vector<std::string> public_routes_;
};

}  // namespace api
