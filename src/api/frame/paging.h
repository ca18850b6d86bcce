#pragma once

#include <cstdint>
#include <string>

#include "accounts/page.h"
#include "base/json/json.h"

namespace api {

// Which part of a list is asked for. Every list request has it; the stores clamp invalid values (accounts/page.h).
struct Paging {
    std::int64_t limit = 0;
    std::int64_t offset = 0;
};
BOOST_DESCRIBE_STRUCT(Paging, (), (limit, offset))

// For the lists of accounts, roles and projects, whose pages hold at most 100.
struct ListRequest : Paging {
    std::string keyword;

    std::int64_t Limit() const { return accounts::PageLimit(limit > 100 ? 0 : limit); }
    std::int64_t Offset() const { return accounts::PageOffset(offset); }
};
BOOST_DESCRIBE_STRUCT(ListRequest, (Paging), (keyword))

}  // namespace api
