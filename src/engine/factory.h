#pragma once

#include <functional>
#include <map>
#include <memory>
#include <string>
#include <string_view>
#include <type_traits>

#include "engine/node.h"
#include "workflows/document/node_types.h"

namespace engine {

// Builds the node object for an instance, by the kind's key. Filled once at start, one line for each kind:
//     factory.Add<AgentApp>("agent-app", agents);
// which also hands over the services that its constructor takes after the setup.
class Factory {
public:
    Factory(const workflows::NodeTypes& types, bool is_hosted) : types_(types), is_hosted_(is_hosted) {}

    // Throws std::logic_error for a kind whose description contradicts its class.
    template <class App, class... Services>
    void Add(std::string key, Services&... services) {
        Kind kind{.make = [&services...](const NodeSetup& setup) -> std::unique_ptr<BaseApp> {
            return std::make_unique<App>(setup, services...);
        }};
        constexpr bool kWaits = std::is_base_of_v<Waits, App>;
        constexpr bool kJoins = std::is_base_of_v<Joins, App>;
        if constexpr (kWaits) kind.cancelled = App::Cancelled;
        if constexpr (kJoins) {
            kind.mayStart = App::MayStart;
            kind.waitsForAll = App::WaitsForAll;
        }
        // Without the base, nobody would call them.
        static_assert(kWaits || !requires { &App::Cancelled; });
        static_assert(kJoins || !requires { &App::MayStart; });
        Add(std::move(key), std::move(kind));
    }

    // Throws Error when the node can't be built; its text tells the author why.
    std::unique_ptr<BaseApp> NewApp(const NodeSetup& setup) const;

    // What a kind of node that joins branches says of them: see `Joins`. The caller has locked the run.
    bool MayStart(const runs::Run& run, int node) const;
    bool WaitsForAll(const workflows::Definition::Node& node) const;

    // Tells a waiting node's kind that one of its instances was cancelled, so that it can close its rows.
    void Cancelled(std::string_view key, storage::Connection& connection, const runs::InstanceKey& instance,
                   runs::CancelReason reason) const;

private:
    struct Kind {
        std::function<std::unique_ptr<BaseApp>(const NodeSetup&)> make;
        bool (*mayStart)(const runs::Run& run, int node) = nullptr;
        bool (*waitsForAll)(const Settings& settings) = nullptr;
        void (*cancelled)(storage::Connection&, const runs::InstanceKey&, runs::CancelReason) = nullptr;
    };

    void Add(std::string key, Kind kind);

    const workflows::NodeTypes& types_;
    std::map<std::string, Kind, std::less<>> kinds_;
    const bool is_hosted_;
};

}  // namespace engine
