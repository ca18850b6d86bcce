#pragma once

#include <cstdint>
#include <string>

#include "storage/record.h"

namespace chat {

// The last update of a bot that has been dealt with.
struct TelegramPosition {
    std::int64_t id = 0;
    std::string botId;
    std::int64_t updateId = 0;

    static storage::Layout Table();
};
BOOST_DESCRIBE_STRUCT(TelegramPosition, (), (id, botId, updateId))

}  // namespace chat
