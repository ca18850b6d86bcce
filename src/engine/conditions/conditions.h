#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/json/json.h"
#include "engine/conditions/comparison.h"

namespace engine {

// One typed comparison of the "IF", "break" and "continue" nodes.
struct Condition {
    std::string type;
    json::Value value1;
    std::string operation;
    json::Value value2;
};
BOOST_DESCRIBE_STRUCT(Condition, (), (type, value1, operation, value2))

// Thrown for a value that isn't what its comparison needs.
struct WrongValue {
    std::size_t condition;  // its place in the list
    int value;              // 1 or 2
    Unreadable::As wanted;
    std::string text;
};

// Thrown for a comparison that doesn't exist: taking it for true or false would send a run the wrong way.
struct UnknownComparison {
    std::string name;
};

// "and" and "or" over the list; nothing for any other relation. A condition without a comparison doesn't count. Throws
// WrongValue and UnknownComparison.
std::optional<bool> HandleCondition(const std::vector<Condition>& conditions, std::string_view relation);

}  // namespace engine
