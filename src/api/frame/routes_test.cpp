/*
 * Registers routes with handlers that are not called and looks at what Find and PublicRoutes
 * return. Covered are the choice between literals and parameters, the paths that match nothing,
 * the list of public routes, and the methods under which a GET route can be reached.
 */
#include "api/frame/routes.h"

#include <gtest/gtest.h>

namespace api {
namespace {

// Gives the pattern of the route and then the values, each after a space, or "" without a match. A
// case thus checks both which route was picked and what its parameters took.
std::string Find(const Routes& routes, const char* method, const char* path) {
    const auto match = routes.Find(method, path);
    if (!match) return "";
    std::string text = match->route.path;
    for (const std::string& value : match->values) text += " " + value;
    return text;
}

TEST(Routes, PicksOneRouteForMethodAndPath) {
    Routes routes;
    const auto handler = [] { return Ok(); };
    for (const char* path : {"/agent/list", "/agent/:agentUid", "/agent/scheduled-tasks/:taskUid",
                             "/agent/:agentUid/tools/all", "/agent/list/tools/some"})
        routes.Get(path, handler);
    // Has a GET counterpart only through ":taskUid". As each method has its own tree, a GET of
    // this path takes "preview" as the value of that parameter.
    routes.Post("/agent/scheduled-tasks/preview", handler);
    // Differs from "/agent/:agentUid" in the parameter's name alone, which does not make it
    // another path.
    EXPECT_THROW(routes.Get("/agent/:uid", handler), std::logic_error);

    // The cases without a match include a different case, an empty segment in the middle or at the
    // end, ".." taken as an ordinary segment, and paths that do not begin with "/".
    const struct {
        const char* method;
        const char* path;
        const char* found;
    } cases[] = {
        {"GET", "/v1/agent/list", "/v1/agent/list"},
        {"GET", "/v1/agent/lists", "/v1/agent/:agentUid lists"},
        {"GET", "/v1/agent/list/tools/some", "/v1/agent/list/tools/some"},
        // The literal branch matches no route, so the parameter branch is tried, without the values of the first try.
        {"GET", "/v1/agent/list/tools/all", "/v1/agent/:agentUid/tools/all list"},
        {"GET", "/v1/agent/scheduled-tasks/preview", "/v1/agent/scheduled-tasks/:taskUid preview"},
        {"POST", "/v1/agent/scheduled-tasks/preview", "/v1/agent/scheduled-tasks/preview"},
        {"POST", "/v1/agent/list", ""},
        {"HEAD", "/v1/agent/list", "/v1/agent/list"},
        {"HEAD", "/v1/agent/scheduled-tasks/preview", "/v1/agent/scheduled-tasks/:taskUid preview"},
        {"GET", "/v1/Agent/list", ""},
        {"GET", "/v1/agent/list/", ""},
        {"GET", "/v1/agent/", ""},
        {"GET", "/v1//agent/list", ""},
        {"GET", "/v1/agent/x/../list", ""},
        {"GET", "v1/agent/list", ""},
        {"GET", "", ""},
    };
    for (const auto& [method, path, found] : cases) EXPECT_EQ(Find(routes, method, path), found) << method << path;
}

TEST(Routes, ArePublicOnlyWhenTheySaySo) {
    Routes routes;
    const auto handler = [] { return Ok(); };
    // Registered without options, so they get Right::SignedIn and must stay off the list.
    for (const char* path : {"/user/login_history", "/webhook/list", "/api/keys"}) routes.Post(path, handler);
    routes.Get("/status", Right::Public, handler);
    // The entry carries the method and the "/v1" that Add puts before the path.
    EXPECT_EQ(routes.PublicRoutes(), std::vector<std::string>{"GET /v1/status"});
}

TEST(Routes, HaveNoHeadWhereAGetActs) {
    Routes routes;
    const auto handler = [] { return Ok(); };
    routes.Get("/start", Right::Public, handler);
    // Not public, so only getActs keeps HEAD away from it.
    routes.Get("/accept", {Right::SignedIn, {.getActs = true}}, handler);
    // Neither public nor acting, so HEAD finds it by way of GET.
    routes.Get("/look", Right::Read, handler);
    for (const char* path : {"/v1/start", "/v1/accept"}) EXPECT_FALSE(routes.Find("HEAD", path)) << path;
    EXPECT_TRUE(routes.Find("HEAD", "/v1/look"));
}

}  // namespace
}  // namespace api
