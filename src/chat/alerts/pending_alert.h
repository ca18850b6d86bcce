#pragma once

#include <cstdint>
#include <string>

#include "storage/record.h"

namespace chat {

// One message to one channel that still has to be sent. It is stored with its cause, in the project's database.
struct PendingAlert {
    std::int64_t id = 0;
    std::string project;
    std::int64_t channel = 0;  // a Channel
    std::string title;
    std::string content;
    std::string failure;          // the JSON of a FailedRun, whose words follow the content
    std::int64_t workflowId = 0;  // whose run has failed
    std::int64_t place = 0;       // those with a lower one go first
    base::Time repeatAt;          // see Delivery
    base::Time createAt;

    static storage::Layout Table();
};
BOOST_DESCRIBE_STRUCT(PendingAlert, (),
                      (id, project, channel, title, content, failure, workflowId, place, repeatAt, createAt))

}  // namespace chat
