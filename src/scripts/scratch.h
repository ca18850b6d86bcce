#pragma once

#include <cstdint>
#include <filesystem>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/files/file.h"

namespace scripts {

// The temporary files of one run of a script, deleted with this object. They may hold secrets, so only their owner can
// read them.
class Scratch {
public:
    // Their names begin with `name`, as far as it is fit for that. Without an owner they are the server's.
    Scratch(std::filesystem::path folder, std::string name, std::optional<std::uint32_t> owner);
    ~Scratch();
    Scratch(const Scratch&) = delete;

    // Each makes a new one and returns its path. Throws Error when it can't, on a full disk base::NotBegun: so make
    // them before the script starts.
    std::string AddFile(std::string_view extension, std::string_view content);
    // One that the server reads later: other scripts of the owner could put a link to any other in its place.
    struct OpenFile {
        std::string path;
        base::File file;
    };
    OpenFile AddOpenFile(std::string_view extension, std::string_view content);
    std::string AddFolder();
    const std::vector<std::filesystem::path>& Made() const { return made_; }

    // Removes those that a killed server has left in this folder. Whether a server of another machine lives can't be
    // seen from here, so in a shared folder its files stay for a week.
    enum class Folder { Own, Shared };
    static void RemoveLeftovers(const std::filesystem::path& folder, Folder kind);

private:
    std::filesystem::path NewPath(std::string_view extension) const;

    const std::filesystem::path folder_;
    const std::string name_;
    const std::optional<std::uint32_t> owner_;
    std::vector<std::filesystem::path> made_;
};

}  // namespace scripts
