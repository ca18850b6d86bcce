#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "base/json/json.h"

namespace api {

// Which days somebody wants figures of.
struct DaysRequest {
    std::int64_t workflowId = 0;
    std::string startAt;
    std::string endAt;
    std::string dateRange;  // so many days until today, instead of the two dates
};
BOOST_DESCRIBE_STRUCT(DaysRequest, (), (workflowId, startAt, endAt, dateRange))

std::vector<std::string> DatesOf(const DaysRequest& request);

}  // namespace api
