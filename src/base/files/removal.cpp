#include "base/files/removal.h"

#include <dirent.h>
#include <fcntl.h>
#include <sys/stat.h>

#include <cerrno>
#include <memory>
#include <string_view>
#include <utility>

namespace base {
namespace {

// Calls `visit` for each name until it returns false. False when the folder can't be read.
template <class Visit>
bool ForEachName(const File& folder, const Visit& visit) {
    // A descriptor of its own: the stream closes it, and copies would share their place in the folder.
    const int number = ::openat(folder.Number(), ".", O_RDONLY | O_DIRECTORY | O_CLOEXEC);
    const std::unique_ptr<DIR, int (*)(DIR*)> stream(number < 0 ? nullptr : ::fdopendir(number), &::closedir);
    if (!stream) return false;
    for (errno = 0; const dirent* entry = ::readdir(stream.get()); errno = 0) {
        const std::string_view name = entry->d_name;
        if (name != "." && name != ".." && !visit(entry->d_name)) return true;
    }
    return errno == 0;
}

bool Unlink(const File& folder, const char* name, int flags = 0) {
    return ::unlinkat(folder.Number(), name, flags) == 0 || errno == ENOENT;
}

// Stands in one folder of the tree at a time and goes up by "..", so that depth costs neither open files nor stack.
class Remover {
public:
    explicit Remover(const File& folder) : here_(::openat(folder.Number(), ".", O_RDONLY | O_DIRECTORY | O_CLOEXEC)) {}

    // Removes a folder within the one where it stands.
    bool Run(std::string name) {
        do {
            if (!(name.empty() ? GoUp() : GoDown(std::move(name)))) return false;
            if (!levels_.empty() && !RemoveFiles(name)) return false;
        } while (!levels_.empty());
        return true;
    }

private:
    struct Level {
        std::string name;  // in the folder above it
        struct stat above {};
    };

    bool GoDown(std::string name) {
        File below(::openat(here_.Number(), name.c_str(), O_RDONLY | O_DIRECTORY | O_NOFOLLOW | O_CLOEXEC));
        Level level{.name = std::move(name)};
        if (!below.IsOpen() || ::fstat(here_.Number(), &level.above) != 0) return false;
        levels_.push_back(std::move(level));
        here_ = std::move(below);
        return true;
    }

    bool GoUp() {
        const Level level = std::move(levels_.back());
        levels_.pop_back();
        File above(::openat(here_.Number(), "..", O_RDONLY | O_DIRECTORY | O_CLOEXEC));
        struct stat status {};
        if (!above.IsOpen() || ::fstat(above.Number(), &status) != 0) return false;
        // Somebody may have moved the folder meanwhile: ".." is another one, then.
        if (status.st_dev != level.above.st_dev || status.st_ino != level.above.st_ino) {
            errno = EBUSY;
            return false;
        }
        here_ = std::move(above);
        return Unlink(here_, level.name.c_str(), AT_REMOVEDIR);
    }

    // Removes files until it meets a folder, whose name it gives; "" when nothing is left.
    bool RemoveFiles(std::string& folder) {
        folder.clear();
        int reason = 0;
        const bool read = ForEachName(here_, [&](const char* name) {
            if (Unlink(here_, name)) return true;
            if (errno == EISDIR) folder = name;
            else reason = errno;
            return false;
        });
        if (reason != 0) errno = reason;
        return read && reason == 0;
    }

    File here_;
    std::vector<Level> levels_;
};

}  // namespace

std::optional<std::vector<std::string>> NamesIn(const File& folder) {
    std::vector<std::string> names;
    const auto add = [&](const char* name) {
        names.emplace_back(name);
        return true;
    };
    if (!ForEachName(folder, add)) return std::nullopt;
    return names;
}

bool RemoveTree(const File& folder, const std::string& name) {
    return Unlink(folder, name.c_str()) || (errno == EISDIR && Remover(folder).Run(name));
}

}  // namespace base
