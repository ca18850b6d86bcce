#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/json/json.h"

namespace engine {

// One typed comparison of the "IF", "break" and "continue" nodes.
struct Condition {
    std::string type;
    json::Value value1;
    std::string operation;
    json::Value value2;
};
BOOST_DESCRIBE_STRUCT(Condition, (), (type, value1, operation, value2))

// "and" and "or" over the list; nothing for any other relation. Throws Error with the place of a value that can't be
// read.
std::optional<bool> HandleCondition(const std::vector<Condition>& conditions, std::string_view relation);

}  // namespace engine
