#pragma once

#include <string>
#include <vector>

#include "base/reason.h"

namespace agents {

// What an import has left out or taken over in another form than the file has it.
struct ImportWarning {
    std::string words;
    base::Reason reason;  // the same for pages
};
using ImportWarnings = std::vector<ImportWarning>;

}  // namespace agents
