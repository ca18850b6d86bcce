#pragma once

#include <cstdint>
#include <string>

#include "storage/record.h"

namespace workspace {

// A form that a run has given to people, or that has started the run. It lies in the database of its project.
struct FormInst {
    static constexpr std::string_view kTodo = "todo";  // its people may submit it
    static constexpr std::string_view kDone = "done";
    static constexpr std::string_view kStop = "stop";  // the run no longer waits for it

    std::int64_t id = 0;
    std::int64_t workflowId = 0;
    std::string executionUid;
    std::string project;
    std::int64_t index = 0;
    std::int64_t loopIndex = 0;
    std::string nodeId;
    std::string status{kTodo};
    std::string name;     // of the node, or of the form that has started the run
    std::string members;  // whom it was given to, separated by ","
    bool anyone = false;  // the first submission is enough
    std::string uid;
    std::string submitData;  // of a form that has started the run
    std::string jsonStr;     // the document, as it was then
    base::Time createAt;
    base::Time updateAt;

    static storage::Layout Table();
};
BOOST_DESCRIBE_STRUCT(FormInst, (),
                      (id, workflowId, executionUid, project, index, loopIndex, nodeId, status, name, members, anyone,
                       uid, submitData, jsonStr, createAt, updateAt))

// One person's task to fill in such a form.
struct FormInstOperation {
    static constexpr std::int64_t kOpen = 0;
    static constexpr std::int64_t kSubmitted = 1;
    static constexpr std::int64_t kNotNeeded = -1;    // somebody else's submission was enough, or the account is gone
    static constexpr std::int64_t kCancelled = -100;  // the run no longer waits for it

    std::int64_t id = 0;
    std::string executionUid;
    std::string formUid;
    std::string nodeId;
    std::int64_t formInstId = 0;
    std::string user;
    std::string project;
    std::string name;
    std::string submitData;  // an object: each field's answer by its key
    std::int64_t status = kOpen;
    base::Time createAt;
    base::Time updateAt;
    bool userIsGone = false;   // the account was deleted, so nobody finds the task under the name
    std::string workflowUser;  // who asks; "" in rows of earlier versions
    std::string formName;      // where `name` is the node's; "" in rows of earlier versions

    static constexpr std::string_view kJsonOptional[] = {"userIsGone"};
    static storage::Layout Table();
};
BOOST_DESCRIBE_STRUCT(FormInstOperation, (),
                      (id, executionUid, formUid, nodeId, formInstId, user, project, name, submitData, status, createAt,
                       updateAt, userIsGone, workflowUser, formName))

}  // namespace workspace
