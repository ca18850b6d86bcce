#pragma once

#include <filesystem>
#include <memory>
#include <string>
#include <string_view>

struct archive;

namespace workspace {

// The ZIP file in which a cloud function's code is sent. It is made in memory: code leaves no copies on the disk.
class CodeArchive {
public:
    CodeArchive();
    ~CodeArchive();
    CodeArchive(const CodeArchive&) = delete;

    void Add(const std::string& name, std::string_view content);
    // Everything that a .tgz file holds. Throws Error when it can't be read.
    void AddAll(const std::filesystem::path& tgz);

    // Call it last, and once.
    std::string Finish();

private:
    void Check(int result) const;

    std::string bytes_;
    const std::unique_ptr<archive, int (*)(archive*)> zip_;
};

// An archive of one source file, "index" with this extension.
std::string CreateCodeZipFile(std::string_view code, std::string_view extension);

}  // namespace workspace
