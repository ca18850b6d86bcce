#pragma once

#include <cstdint>
#include <optional>
#include <string>

#include "base/json/json.h"
#include "triggers/listeners/port.h"
#include "workflows/binding.h"

namespace triggers {

class Listener;

// A workflow that starts with messages from outside, and the settings of its start node as they were typed.
struct Target {
    std::int64_t workflowId = 0;
    std::string project;
    std::string kind;
    std::string node;  // its name
    json::Object settings;
};
// Without settings when the document has no such node.
Target TargetOf(const workflows::Workflow& workflow, const workflows::WorkflowData& document);

// How messages of one kind arrive. Everything else is the same for all kinds: see Listener.
class Transport {
public:
    virtual ~Transport() = default;

    // The port of this machine on which it listens, if it needs one.
    virtual std::optional<PortAddress> PortOf(const Target& /*target*/) const { return std::nullopt; }
    // Before a workflow goes live: refuses what can't work, by an Error that tells its author why. `current` is the
    // port that the workflow itself has at this moment, maybe for another kind of start.
    virtual void Check(const Target& target, const std::optional<PortAddress>& current) = 0;
    // The credential that it uses, as it is stored: a listener starts anew when this has changed.
    virtual std::string Credential(const Target& /*target*/) { return {}; }
    // In the transaction that changes a workflow, for a kind that keeps rows of its own.
    virtual void Write(storage::Connection& /*connection*/, const workflows::Change& /*change*/) {}
    // Receives messages and hands them to `listener`, until its stop token says stop. It has a thread of its own, and
    // is called again after a pause when it has thrown. When it returns by itself, it listens no more until the
    // workflow is changed or switched on again.
    virtual void Listen(Listener& listener) = 0;
};

}  // namespace triggers
