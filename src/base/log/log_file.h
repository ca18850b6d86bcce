#pragma once

#include <sys/types.h>

#include <chrono>
#include <cstddef>
#include <cstdint>
#include <filesystem>
#include <string_view>
#include <thread>

#include "base/files/file.h"

namespace base::log {

struct FileLimits {
    std::uint64_t bytes = 100 << 20;
    std::size_t oldFiles = 3;
    std::chrono::hours age{72};
};

// A log file that rotates before it exceeds its size limit. Old files are compressed and pruned on a background thread,
// so that logging goes on meanwhile. Not thread-safe.
class RotatingFile {
public:
    // Throws Error when the file can't be written.
    RotatingFile(std::filesystem::path path, FileLimits limits);

    void Append(std::string_view lines);

private:
    void Open();
    void OpenAgainIfGone();
    void MoveAside();
    void TidyOldFiles();

    const std::filesystem::path path_;
    const FileLimits limits_;
    File file_;
    std::uint64_t size_ = 0;
    ino_t inode_ = 0;
    bool failing_ = false;
    std::chrono::steady_clock::time_point next_tidying_;
    std::jthread tidying_;
};

}  // namespace base::log
