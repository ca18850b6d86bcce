#pragma once

#include <string>

#include "base/json/json.h"
#include "base/reason.h"

namespace chat {

// What an alert tells of a run, before it is put into the words of the workflow's owner.
struct FailedRun {
    std::string uid;
    std::string project;
    std::string owner;
    std::string workflow;  // its name
    std::string node;      // the name of the one that has failed; "" when none is to blame
    std::string nodeType;
    std::string message;
    base::Reason reason;
    std::string page;  // where to look; "": at the run itself
};
BOOST_DESCRIBE_STRUCT(FailedRun, (), (uid, project, owner, workflow, node, nodeType, message, reason, page))

}  // namespace chat
