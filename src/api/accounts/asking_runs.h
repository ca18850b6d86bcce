#pragma once

#include <string>

#include "base/json/json.h"
#include "base/time.h"

namespace accounts {
struct Accounts;
}
namespace runs {
class RunReader;
}
namespace workflows {
class NodeTypes;
class Workflows;
}  // namespace workflows
namespace workspace {
class FormTasks;
}

namespace api {

struct Caller;

// How a run has begun that asks somebody something. It tells people who want to know for whom they answer.
struct AskingRun {
    std::string uid;        // only for members of its project
    std::string begunBy;    // who has sent its form or started it by hand; "": nobody
    std::string begunWith;  // what its start node is called; "" when another run has started it
    base::Time begunAt;
    std::string workflowName;  // not sent with it; "" for the test of one that was never saved

    static constexpr std::string_view kJsonOptional[] = {"uid", "begunBy", "begunWith"};
    bool empty() const { return begunAt == base::Time(); }
};
BOOST_DESCRIBE_STRUCT(AskingRun, (), (uid, begunBy, begunWith, begunAt))

class AskingRuns {
public:
    AskingRuns(accounts::Accounts& accounts, const workflows::NodeTypes& types, workflows::Workflows& workflows,
               runs::RunReader& reader, workspace::FormTasks& forms)
        : accounts_(accounts), types_(types), workflows_(workflows), reader_(reader), forms_(forms) {}

    // Empty when it is gone.
    AskingRun Find(const Caller& caller, const std::string& project, const std::string& uid) const;

private:
    accounts::Accounts& accounts_;
    const workflows::NodeTypes& types_;
    workflows::Workflows& workflows_;
    runs::RunReader& reader_;
    workspace::FormTasks& forms_;
};

}  // namespace api
