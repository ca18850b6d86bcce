/*
 * Holds the table of node kinds, which is filled by key and checked against the descriptions on
 * the way in. Later calls look a kind up there to build an instance's node, to ask how a join
 * treats its branches, or to pass on a cancellation.
 */
#include "engine/factory.h"

#include <stdexcept>

namespace engine {
namespace {

void CheckAppComm(const workflows::AppData& app) {
    if (app.instId.empty()) base::ThrowInvalid("[checkAppComm]InstId should be set");
    if (app.template_.empty()) base::ThrowInvalid("[checkAppComm]Template should be set");
    if (app.name.empty()) base::ThrowInvalid("[checkAppComm]Name should be set");
    if (app.positions.size() != 2) base::ThrowInvalid("[checkAppComm]invalid Position field");
}

}  // namespace

void Factory::Add(std::string key, Kind kind) {
    // Runs note the cancellation only of nodes with an effect.
    if (kind.cancelled && types_.Traits(key).effect.empty())
        throw std::logic_error(key + " keeps something while it waits: its description needs the effect \"kept\"");
    // This holds both ways, so a kind described as joining has a function for MayStart to call,
    // and no other kind has one.
    if ((kind.mayStart != nullptr) != types_.Traits(key).joins)
        throw std::logic_error(key + ": only what joins branches says \"joins\" in its description");
    // A second kind under the same key replaces the first.
    kinds_.insert_or_assign(std::move(key), std::move(kind));
}

std::unique_ptr<BaseApp> Factory::NewApp(const NodeSetup& setup) const {
    const auto& node = setup.run.NodeOf(setup.instance);
    CheckAppComm(*node.app);
    if (is_hosted_ && !node.type->hosted) base::ThrowInvalid("Invalid template:" + node.app->template_);
    // The node's own template decides; the key of its type serves only when no kind has that name.
    auto kind = kinds_.find(node.app->template_);
    if (kind == kinds_.end()) kind = kinds_.find(node.type->key);
    if (kind == kinds_.end()) base::ThrowInvalid("invalid app template:" + node.app->template_);
    return kind->second.make(setup);
}

bool Factory::MayStart(const runs::Run& run, int node) const {
    return kinds_.at(run.Definition().At(node).app->template_).mayStart(run, node);
}

bool Factory::WaitsForAll(const workflows::Definition::Node& node) const {
    return kinds_.at(node.app->template_).waitsForAll(Settings(node.parameters));
}

void Factory::Cancelled(std::string_view key, storage::Connection& connection, const runs::InstanceKey& instance,
                        runs::CancelReason reason) const {
    const auto kind = kinds_.find(key);
    // An unknown key or a kind without a handler is passed over silently, as most kinds needn't
    // keep anything.
    if (kind != kinds_.end() && kind->second.cancelled) kind->second.cancelled(connection, instance, reason);
}

}  // namespace engine
