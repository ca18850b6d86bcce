#pragma once

#include <cstdint>
#include <string>

#include "storage/record.h"

namespace agents {

// A picture of an answer, as its file was when that ended. Later answers often write to the same file.
struct AgentPicture {
    std::int64_t id = 0;
    std::string uid;
    std::string sessionId;
    std::int64_t question = 0;  // the message that the answer belongs to
    std::string src;            // a data URL

    static storage::Layout Table();
};
BOOST_DESCRIBE_STRUCT(AgentPicture, (), (id, uid, sessionId, question, src))

}  // namespace agents
