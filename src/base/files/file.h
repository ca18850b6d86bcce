#pragma once

#include <sys/types.h>
#include <unistd.h>

#include <cstddef>
#include <cstdint>
#include <filesystem>
#include <optional>
#include <string>
#include <string_view>
#include <utility>

namespace base {

// A file descriptor that is closed on destruction. A failing call leaves its reason in errno.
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
    // Where it lies now: its whole path without links. By this an open file is judged, since the path by which it was
    // opened may lead elsewhere by now. That of a removed file leads nowhere.
    std::filesystem::path Path() const;
    void Close() {
        if (IsOpen()) ::close(std::exchange(number_, -1));
    }

    std::optional<std::string> ReadAll() const;
    // Fewer bytes at the end of the file.
    std::optional<std::string> ReadAt(std::uint64_t offset, std::size_t size) const;
    bool WriteAll(std::string_view content) const;

    // For a directory descriptor: replaces a file in it atomically. After a crash the file holds the old or the new
    // content, never a part. With `Keep`, a file that is there hands on its mode, owner and access list.
    enum class Access { Set, Keep };
    // `Later`: a power cut may still take it, until the caller has synced the file system.
    enum class Durable { Now, Later };
    bool Replace(const std::string& name, std::string_view content, mode_t mode, Access access = Access::Set,
                 Durable durable = Durable::Now) const;
    // The same for a new file. Fails with EEXIST when the name is taken.
    bool Create(const std::string& name, std::string_view content, mode_t mode) const;
    // The same for a new folder. False when the name is taken.
    bool MakeFolder(const std::string& name, mode_t mode) const;
    // What a server of root makes belongs to the owner of the folder in which it lies: a project's files are then its
    // scripts' too, which have a system user of their own. Replace, Create and MakeFolder see to that themselves.
    bool GiveToOwnerOf(const File& folder) const;

private:
    // Writes a file beside `name` and then lets `place` give it its name.
    template <class Place>
    bool WriteBeside(const std::string& name, std::string_view content, const Place& place) const;
    bool SyncNames() const;

    int number_ = -1;
};

// Throws Error: "can't read /some/file", with the system's message as its cause.
[[noreturn]] void FailOnFile(std::string_view what, const std::filesystem::path& path, int reason);

}  // namespace base
