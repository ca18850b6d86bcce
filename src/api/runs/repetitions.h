#pragma once

#include <string>

namespace runs {
struct Archive;
class Runs;
}  // namespace runs
namespace workflows {
class NodeTypes;
}

namespace api {

struct Caller;
class Routes;
struct Result;

// Starting a run again, and what somebody should know before.
class RepetitionApi {
public:
    RepetitionApi(const workflows::NodeTypes& types, runs::Archive& archive, runs::Runs& runs)
        : types_(types), archive_(archive), runs_(runs) {}

    void Register(Routes& routes);

private:
    std::string Repeat(const Caller& caller, const std::string& uid, const std::string& key);

    const workflows::NodeTypes& types_;
    runs::Archive& archive_;
    runs::Runs& runs_;
};

}  // namespace api
