#pragma once

#include <sys/types.h>
#include <unistd.h>

#include <filesystem>
#include <optional>
#include <string>
#include <string_view>
#include <utility>

namespace base {

// An open descriptor, closed at its end. What fails here leaves its reason in errno.
class File {
public:
    File() = default;
    explicit File(int number) : number_(number) {}
    File(File&& other) noexcept : number_(std::exchange(other.number_, -1)) {}
    File& operator=(File&& other) noexcept {
        std::swap(number_, other.number_);
        return *this;
    }
    ~File() { Close(); }

    int Number() const { return number_; }
    bool IsOpen() const { return number_ >= 0; }
    void Close() {
        if (IsOpen()) ::close(std::exchange(number_, -1));
    }

    std::optional<std::string> ReadAll() const;
    bool WriteAll(std::string_view content) const;
    // Of a folder: replaces a file in it as a whole. After a crash that holds the old or the new content, never half of
    // one.
    bool Replace(const std::string& name, std::string_view content, mode_t mode) const;

private:
    int number_ = -1;
};

// Throws Error: "can't read /some/file", with the system's words as its cause.
[[noreturn]] void FailOnFile(std::string_view what, const std::filesystem::path& path, int reason);

}  // namespace base
