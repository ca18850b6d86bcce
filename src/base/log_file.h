#pragma once

#include <chrono>
#include <cstddef>
#include <cstdint>
#include <filesystem>
#include <string_view>
#include <thread>

namespace base::log {

struct FileLimits {
    std::uint64_t bytes = 100 << 20;
    std::size_t oldFiles = 3;
    std::chrono::hours age{72};
};

// A log file that moves itself aside before it grows past its limit. Old files are compressed and thinned out in a
// thread of their own, so that lines go on meanwhile. One thread uses it.
class RotatingFile {
public:
    // Throws Error when the file can't be written.
    RotatingFile(std::filesystem::path path, FileLimits limits);
    ~RotatingFile();
    RotatingFile(const RotatingFile&) = delete;

    void Append(std::string_view lines);

private:
    void Open();
    void MoveAside();
    void TidyOldFiles();

    const std::filesystem::path path_;
    const FileLimits limits_;
    int file_ = -1;
    std::uint64_t size_ = 0;
    bool failing_ = false;
    std::chrono::steady_clock::time_point next_tidying_;
    std::jthread tidying_;
};

}  // namespace base::log
