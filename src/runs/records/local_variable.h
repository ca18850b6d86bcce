#pragma once

#include <cstdint>
#include <string>

#include "storage/record.h"

namespace runs {

// A variable that a workflow declares.
struct LocalVariable {
    std::int64_t id = 0;
    std::int64_t workflowId = 0;
    std::string user;
    std::string project;
    std::string variableName;
    std::string variableType;   // "boolean", "string" or "number"
    std::string variableValue;  // the initial value in each run
    std::string runtimeValue;   // filled when a run's values are shown
    base::Time createAt;
    base::Time updateAt;

    static constexpr json::KeyName kJsonNames[] = {{"variableName", "variableKey"}};
    static storage::Layout Table();
};
BOOST_DESCRIBE_STRUCT(LocalVariable, (),
                      (id, workflowId, user, project, variableName, variableType, variableValue, runtimeValue, createAt,
                       updateAt))

// The value of one variable in one run, once the run has set it.
struct LocalVariableInst {
    std::int64_t id = 0;
    std::string executionUid;
    std::int64_t workflowId = 0;
    std::string user;
    std::string project;
    std::string variableName;
    std::string variableType;
    std::string variableValue;
    base::Time createAt;
    base::Time updateAt;

    static storage::Layout Table();
};
BOOST_DESCRIBE_STRUCT(LocalVariableInst, (),
                      (id, executionUid, workflowId, user, project, variableName, variableType, variableValue, createAt,
                       updateAt))

}  // namespace runs
