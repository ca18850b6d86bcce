#pragma once

#include <functional>
#include <string>
#include <string_view>

#include "config/catalogues.h"
#include "workflows/document/document.h"
#include "workflows/document/node_types.h"

namespace workflows {

// Whether the document's project knows a custom kind with this uid. It may be switched off.
using IsCustomKind = std::function<bool(const std::string& uid)>;

// Refuses a document that can't be saved or tested: throws Error (invalidParams) that names its first fault in that
// language. `body` is the JSON from which `document` was read.
void VerifyWorkflow(const json::Object& body, const WorkflowData& document, const NodeTypes& types,
                    const IsCustomKind& is_custom, const config::Catalogues& texts, std::string_view language);

// Whether the "fast" engine takes this node with its settings.
bool SuitsFast(const AppData& app, const NodeTypes& types);

// Throws Error (invalidParams) unless it is "fast", "standard", or empty for the default.
void VerifyEngine(std::string_view engine);

}  // namespace workflows
