#pragma once

#include <optional>
#include <string>

namespace accounts {
class Projects;
class Usage;
}  // namespace accounts
namespace workspace {
struct UploadFile;
class Uploads;
}  // namespace workspace

namespace api {

struct Caller;
class Routes;

// Files that people attach to something. They are known by an id, not by their place.
class UploadApi {
public:
    UploadApi(workspace::Uploads& uploads, accounts::Projects& projects, accounts::Usage& usage)
        : uploads_(uploads), projects_(projects), usage_(usage) {}

    void Register(Routes& routes);

private:
    bool MaySee(const Caller& caller, const std::string& project);

    workspace::Uploads& uploads_;
    accounts::Projects& projects_;
    accounts::Usage& usage_;
};

}  // namespace api
