/*
 * Turns a path into a whole one by its text: in the folder "/d/space/p", "space/p/a.txt" becomes
 * "/d/space/p/a.txt", and other relative paths begin in `start`.
 */
#include "scripts/project_path.h"

#include "base/files/paths.h"

namespace scripts {

namespace fs = std::filesystem;

fs::path ProjectPath(const fs::path& folder, const fs::path& path, const fs::path& start) {
    // Joined texts have doubled slashes.
    const fs::path named = path.lexically_normal();
    const auto inner = base::RestWithin(fs::path("space") / folder.filename(), named);
    // An absolute `named` replaces `start` when joined to it.
    return (inner ? folder / *inner : start / named).lexically_normal();
}

}  // namespace scripts
