#pragma once

#include <string>
#include <string_view>

#include "base/files/paths.h"

namespace accounts {
class Usage;
}
namespace chat {
class Bots;
}
namespace workspace {
class ProjectFiles;
}

namespace api {

struct Caller;
struct Result;
class Routes;

// The files of a project, for the page on which people browse and edit them.
class FileApi {
public:
    FileApi(const workspace::ProjectFiles& files, accounts::Usage& usage, const chat::Bots& bots)
        : files_(files), usage_(usage), bots_(bots) {}

    void Register(Routes& routes);

private:
    // Whether another part of the server keeps its files in this folder.
    bool IsProtected(std::string_view path) const;
    // A file's path in the project, of which agents tell the whole one.
    std::string KeyOf(const std::string& project, const std::string& path) const;
    // Throws Error when there is no such file for this caller.
    base::Folder::PlainFile Open(const Caller& caller, const std::string& path) const;
    // With `create` it replaces no file, and with a version only that one.
    Result Save(const Caller& caller, const std::string& path, std::string_view content, bool create,
                std::string_view version = {});

    const workspace::ProjectFiles& files_;
    accounts::Usage& usage_;
    const chat::Bots& bots_;
};

}  // namespace api
