#pragma once

#include <string>
#include <string_view>

#include "base/json/json.h"
#include "runs/records/execution.h"
#include "workflows/document/document.h"

namespace runs {

// The words by which people find a run: its labels, what it was started with, what came out, and its nodes' inputs and
// outputs. `document` carries these results. At most 4,000 bytes.
std::string ExtractSearchText(const Execution& execution, const workflows::WorkflowData& document);

// The values in a JSON text, without the names of members and without times. "" when it is no JSON.
std::string FlattenJsonText(std::string_view text);

}  // namespace runs
