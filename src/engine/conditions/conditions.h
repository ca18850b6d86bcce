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
    std::string missing = {};  // the name of a variable without which it can't be judged; documents don't say this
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

// Thrown for a condition that can't be judged without a variable.
struct LacksVariable {
    std::string name;
};

// "and" and "or" over the list; nothing for any other relation. A condition without a comparison doesn't count. Throws
// WrongValue, UnknownComparison and LacksVariable.
std::optional<bool> HandleCondition(const std::vector<Condition>& conditions, std::string_view relation);

}  // namespace engine
