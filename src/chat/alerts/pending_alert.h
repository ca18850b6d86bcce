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
    base::Time createAt;

    static storage::Layout Table();
};
BOOST_DESCRIBE_STRUCT(PendingAlert, (), (id, project, channel, title, content, createAt))

}  // namespace chat
