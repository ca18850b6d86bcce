/*
 * Adds a key by rewriting the whole file, so callers must hold Lock or lose another's line.
 */
#include "workspace/host_keys.h"

#include "base/files/files.h"

namespace workspace {

void HostKeys::Add(std::string_view line) {
    std::string lines = base::ReadFile(file_).value_or("");
    if (!lines.empty() && !lines.ends_with('\n')) lines += '\n';  // somebody has edited it
    base::WriteFileSafely(file_, lines.append(line), 0600);
}

}  // namespace workspace
