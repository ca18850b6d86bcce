/*
 * Keeps a tree of path segments for each method and finds the route of a request in it. Add walks
 * down the segments, creates the nodes that are not there yet and hangs the route on the last one.
 * Find walks the same way with the path of a request, prefers literal segments to parameters, and
 * collects the values that the parameters take.
 */
#include "api/frame/routes.h"

#include <stdexcept>

namespace api {

namespace {

// Takes the first segment off a path that begins with "/".
std::string_view TakeSegment(std::string_view& path) {
    path.remove_prefix(1);
    // Without a further "/", find returns npos and the segment is all that is left. "/agent/list"
    // gives "agent" and leaves "/list".
    const std::string_view segment = path.substr(0, path.find('/'));
    path.remove_prefix(segment.size());
    return segment;
}

}  // namespace

struct Routes::Node {
    std::map<std::string, std::unique_ptr<Node>, std::less<>> literals;
    std::unique_ptr<Node> parameter;
    // Null where longer paths only pass through.
    std::unique_ptr<const Route> route;

    // Goes back when a branch leads nowhere. On failure the values are as they were before the
    // call, which the caller's next try relies on.
    const Route* Find(std::string_view path, std::vector<std::string>& values) const {
        if (path.empty()) return route.get();
        if (path.front() != '/') return nullptr;
        const std::string_view segment = TakeSegment(path);
        // Refuses "//" and a "/" at the end, which a parameter would otherwise take as an empty
        // value.
        if (segment.empty()) return nullptr;
        if (const auto literal = literals.find(segment); literal != literals.end())
            if (const Route* found = literal->second->Find(path, values)) return found;
        if (!parameter) return nullptr;
        values.emplace_back(segment);
        if (const Route* found = parameter->Find(path, values)) return found;
        values.pop_back();
        return nullptr;
    }
};

// Defined here because the maps own Nodes, and the type is complete only in this file.
Routes::Routes() = default;
Routes::~Routes() = default;

void Routes::Add(std::string_view method, std::string_view path, RouteOptions options,
                 std::function<void(Call&)> handler) {
    auto route = std::make_unique<Route>();
    route->method = method;
    route->path = "/v1" + std::string(path);
    route->right = options.right;
    route->body = options.body;
    route->flags = options.flags;
    route->handler = std::move(handler);

    auto& root = methods_[route->method];
    if (!root) root = std::make_unique<Node>();
    Node* node = root.get();
    for (std::string_view rest = route->path; !rest.empty();) {
        const std::string_view segment = TakeSegment(rest);
        if (segment.starts_with(':')) route->parameters.emplace_back(segment.substr(1));
        // All parameters at one place share a node, whatever their names, so "/agent/:uid"
        // collides with "/agent/:agentUid". The names are kept in the route instead.
        auto& next = segment.starts_with(':') ? node->parameter : node->literals[std::string(segment)];
        if (!next) next = std::make_unique<Node>();
        node = next.get();
    }
    // Thrown before the route is listed as public, so a refused one leaves no entry there.
    if (node->route) throw std::logic_error("two handlers for " + route->method + " " + route->path);
    if (route->right == Right::Public) public_routes_.push_back(route->method + " " + route->path);
    node->route = std::move(route);
}

std::optional<Routes::Match> Routes::Find(std::string_view method, std::string_view path) const {
    if (method == "HEAD") {
        auto read = Find("GET", path);
        // Without a GET route this is false, and the empty result is passed on.
        const bool acts = read && (read->route.right == Right::Public || read->route.flags.getActs);
        return acts ? std::nullopt : std::move(read);
    }
    const auto root = methods_.find(method);
    if (root == methods_.end()) return std::nullopt;
    std::vector<std::string> values;
    const Route* route = root->second->Find(path, values);
    if (!route) return std::nullopt;
    // The match refers to the route inside the tree, so it must not outlive the Routes.
    return Match{*route, std::move(values)};
}

}  // namespace api
