#pragma once

#include <cstdint>
#include <string>

#include "storage/record.h"

namespace runs {

// A stored node instance: one pass of one node through a run. What its node is, the run's document tells. `desc` and
// `user` are only in rows of old versions.
struct AppInst {
    std::int64_t id = 0;
    std::string uid;
    std::int64_t index = 0;
    std::int64_t loopIndex = 0;
    std::string executionUid;
    std::int64_t workflowId = 0;
    std::string nodeId;
    std::string name;
    std::string desc;
    std::string eventGatewayInstid;  // the gateway whose branch it begins, and the gateway's own index
    std::int64_t eventGatewayIndex = 0;
    std::string template_;
    std::string user;
    std::string project;
    std::string apps;  // the input and output of this pass
    std::string status;
    std::string errorStatus;    // that of a service or another workflow, which the node took for an answer
    std::int64_t state = 0;     // the ledger's state: queued, running, waiting or gone
    std::int64_t tries = 0;     // retries after a failure
    std::int64_t deadline = 0;  // the node's own deadline for its wait, in Unix milliseconds
    std::string executeIp;
    std::string triggerData;
    bool answered = false;  // what it waited for has come; the data may be empty
    std::string triggerToken;
    std::int64_t cost = 0;
    base::Time createAt;
    base::Time updateAt;

    static storage::Layout Table();
    // What stays as the first save has written it.
    static constexpr std::string_view kStaying[] = {
        "uid",       "index", "loopIndex", "executionUid",       "workflowId",
        "nodeId",    "name",  "desc",      "eventGatewayInstid", "eventGatewayIndex",
        "template_", "user",  "project"};
};
BOOST_DESCRIBE_STRUCT(AppInst, (),
                      (id, uid, index, loopIndex, executionUid, workflowId, nodeId, name, desc, eventGatewayInstid,
                       eventGatewayIndex, template_, user, project, apps, status, errorStatus, state, tries, deadline,
                       executeIp, triggerData, answered, triggerToken, cost, createAt, updateAt))

}  // namespace runs
