#pragma once

#include <string>
#include <string_view>

#include "base/json/json.h"
#include "runs/live/passes.h"

namespace runs {

// The words by which people find a run: its labels, what it was started with, what came out, and its nodes' inputs and
// outputs. Values that several of them share stand there once. At most 4,000 bytes. `execution` is the record of this
// moment; without `passes` the nodes are left out.
std::string ExtractSearchText(const Execution& execution, const Passes* passes = nullptr);

// The values in a JSON text, without the names of members and without times. "" when it is no JSON.
std::string FlattenJsonText(std::string_view text);

}  // namespace runs
