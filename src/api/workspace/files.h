#pragma once

#include <string>
#include <string_view>

namespace accounts {
class Usage;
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
    FileApi(const workspace::ProjectFiles& files, accounts::Usage& usage) : files_(files), usage_(usage) {}

    void Register(Routes& routes);

private:
    Result Save(const Caller& caller, const std::string& path, std::string_view content, bool create);

    const workspace::ProjectFiles& files_;
    accounts::Usage& usage_;
};

}  // namespace api
