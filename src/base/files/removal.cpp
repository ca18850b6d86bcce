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

bool Remove(const File& folder, const char* name) {
    return Unlink(folder, name) || (errno == EISDIR && Unlink(folder, name, AT_REMOVEDIR));
}

// Empties a folder. Stands in one folder of the tree at a time and goes up by "..", so that depth costs neither open
// files nor stack. On false, errno tells why.
class Emptier {
public:
    bool Run(const File& folder, const std::string& name) {
        if (!Enter(folder, name)) return false;
        for (;;) {
            std::string inner;
            if (!RemoveEntries(inner)) return false;
            if (inner.empty() && above_.empty()) return true;
            if (!(inner.empty() ? GoUp() : GoDown(inner))) return false;
        }
    }

private:
    struct Id {
        dev_t device = 0;
        ino_t inode = 0;
        bool operator==(const Id&) const = default;
    };

    bool Enter(const File& folder, const std::string& name) {
        File opened(::openat(folder.Number(), name.c_str(), O_RDONLY | O_DIRECTORY | O_NOFOLLOW | O_CLOEXEC));
        struct stat status {};
        if (!opened.IsOpen() || ::fstat(opened.Number(), &status) != 0) return false;
        here_ = std::move(opened);
        id_ = {status.st_dev, status.st_ino};
        return true;
    }

    bool GoDown(const std::string& name) {
        above_.push_back(id_);
        if (!Enter(here_, name)) return false;
        if (id_ != emptied_) return true;
        errno = ENOTEMPTY;  // again
        return false;
    }

    bool GoUp() {
        emptied_ = id_;
        if (!Enter(here_, "..")) return false;
        const Id expected = above_.back();
        above_.pop_back();
        if (id_ == expected) return true;
        errno = ESTALE;  // somebody has moved the folder: this is another one
        return false;
    }

    // Stops at a folder that isn't empty, whose name it gives.
    bool RemoveEntries(std::string& inner) {
        int reason = 0;
        const bool read = ForEachName(here_, [&](const char* name) {
            if (Remove(here_, name)) return true;
            if (errno == ENOTEMPTY) inner = name;
            else reason = errno;
            return false;
        });
        if (reason != 0) errno = reason;
        return read && reason == 0;
    }

    File here_;
    Id id_;
    std::vector<Id> above_;  // no names, which could take much memory
    Id emptied_;             // the last one
};

// Whether somebody else may have changed the tree at the same time.
bool IsChange(int reason) {
    return reason == ENOTEMPTY || reason == ESTALE || reason == ENOENT || reason == ENOTDIR || reason == ELOOP;
}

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
    // Whoever goes on changing the tree can't hold this up for ever.
    constexpr int kMaxAttempts = 100;
    for (int attempt = 0; attempt < kMaxAttempts; ++attempt) {
        if (Remove(folder, name.c_str())) return true;
        if (!IsChange(errno) || (!Emptier().Run(folder, name) && !IsChange(errno))) return false;
    }
    return false;
}

}  // namespace base
