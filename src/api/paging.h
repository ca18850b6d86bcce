/*
 * Reads paging values leniently: a limit outside 1 to 100, such as 0 or 101, becomes 20, and a
 * negative offset becomes 0.
 */
#pragma once

#include <cstdint>
#include <string>

#include "base/json.h"

namespace api {

// What list routes take.
struct ListRequest {
    std::string keyword;
    std::int64_t limit = 0;
    std::int64_t offset = 0;

    std::int64_t Limit() const { return limit < 1 || limit > 100 ? 20 : limit; }
    std::int64_t Offset() const { return offset < 0 ? 0 : offset; }
};
BOOST_DESCRIBE_STRUCT(ListRequest, (), (keyword, limit, offset))

}  // namespace api
