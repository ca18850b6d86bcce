/*
 * Replaces secrets in workflows and runs by a mask before they are shown. MaskSettings covers only
 * the secret settings of nodes. MaskRun first decides from the document whether a secret could
 * have reached the run's values; if so, it masks those values as a whole, then the reply address
 * in the trigger data, and last the settings.
 */
#include "api/workflows/secrets.h"

#include <fmt/format.h>
#include <re2/re2.h>

#include <algorithm>
#include <vector>

#include "api/frame/masking.h"
#include "engine/parameters/parameters.h"
#include "runs/runs.h"
#include "workflows/document/document.h"
#include "workflows/document/expression.h"
#include "workflows/document/node_types.h"

namespace api {
namespace {

using workflows::AppData;
using workflows::NodeType;

// A null or empty setting isn't masked, so a reader can still see that no secret has been set.
bool HoldsSecret(const NodeType& type, const json::Object::value_type& setting) {
    return type.IsSecret(setting.key()) && !setting.value().is_null() && setting.value() != "";
}

void MaskParameters(json::Object& parameters, const NodeType& type) {
    for (auto& setting : parameters)
        if (HoldsSecret(type, setting)) setting.value() = kMask;
}

// `holders` are the ids of the nodes with a secret setting. Expressions can read all of a node, not just its output.
bool ReadsSecret(const json::Value& value, const std::vector<std::string>& holders) {
    // For a holder "n1", the expressions "n1" and "n1.parameters" count, but "n1.output.x"
    // doesn't, and neither does "n12.x", since the dot is part of the comparison.
    const auto reads_holder = [&](const workflows::Template::Piece& piece) {
        return piece.isExpression && std::ranges::any_of(holders, [&](const std::string& id) {
                   return (piece.text == id || piece.text.starts_with(id + ".")) &&
                          !piece.text.starts_with(id + ".output");
               });
    };
    return engine::HasText(value, [&](const workflows::Template& text) {
        return engine::ReadsEnvironment(text) || std::ranges::any_of(text.pieces, reads_holder);
    });
}

bool MayHoldSecrets(const runs::Execution& execution, const workflows::WorkflowData& document,
                    const workflows::NodeTypes& types) {
    if (!execution.pUid.empty()) return true;  // its data comes from another run
    std::vector<std::string> holders;
    for (const AppData& app : document.apps) {
        const NodeType& type = types.Traits(app.template_);
        if (type.secretOutput) return true;
        if (std::ranges::any_of(app.parameters, [&](const auto& setting) { return HoldsSecret(type, setting); }))
            holders.push_back(app.instId);
    }
    // Needs a pass of its own: a node may read a holder that comes later in the list.
    return std::ranges::any_of(document.apps, [&](const AppData& app) { return ReadsSecret(app.parameters, holders); });
}

// With this address, anybody can write to the chat from which DingTalk has delivered a message.
void MaskReplyAddress(std::string& message) {
    // The first group keeps the key and the spacing, so only the quoted address is replaced.
    static const re2::RE2 kAddress(R"re(("sessionWebhook": *)"[^"]*")re");
    re2::RE2::GlobalReplace(&message, kAddress, fmt::format(R"(\1"{}")", kMask));
}

void MaskValues(runs::Snapshot& run, const workflows::NodeTypes& types) {
    auto& [execution, document, earlier] = run;
    const bool from_outside = execution.pUid.empty();
    Mask(execution.workflowOutput);
    Mask(execution.error);
    if (!from_outside) Mask(document.triggerData);
    for (std::size_t node = 0; node < document.apps.size(); ++node) {
        AppData& app = document.apps[node];
        // A node without a status has no values from this run to hide.
        if (!app.runtime || app.runtime->status.empty()) continue;
        // The values used in the run give way to the settings as written, with their expressions.
        // These may include secrets in plain text, so MaskSettings has to run after this function,
        // as it does in MaskRun.
        app.runtime->parameters = app.parameters;
        Mask(app.runtime->error);
        Mask(app.runtime->earlierError);
        app.runtime->reason = {};
        app.runtime->errorStatuses.clear();
        const NodeType& type = types.Traits(app.template_);
        // In a test, a start gives its sample, which may read a variable.
        if (from_outside && type.starts && !type.catchesErrors && !ReadsSecret(app.parameters, {})) continue;
        // Outputs left out of the snapshot are counted in and their counter is set to zero: 3
        // present and 5 left out become 8 masks, so the total stays right.
        const std::size_t left_out = std::exchange(earlier[node], 0);
        app.runtime->output = json::Array(app.runtime->output.size() + left_out, json::Value(kMask));
    }
}

}  // namespace

void MaskSettings(workflows::WorkflowData& document, const workflows::NodeTypes& types) {
    for (AppData& app : document.apps) {
        MaskParameters(app.parameters, types.Traits(app.template_));
        if (app.runtime) MaskParameters(app.runtime->parameters, types.Traits(app.template_));
    }
}

void MaskRun(runs::Snapshot& run, const workflows::NodeTypes& types) {
    if (MayHoldSecrets(run.execution, run.document, types)) MaskValues(run, types);
    MaskReplyAddress(run.document.triggerData);
    MaskSettings(run.document, types);
}

}  // namespace api
