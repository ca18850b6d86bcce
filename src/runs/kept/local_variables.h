#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "runs/live/run.h"
#include "runs/records/local_variable.h"
#include "storage/database.h"

namespace runs {

// The variables that workflows declare, and the values that runs have set. The current values of an open run are in
// Run::Variables.
class LocalVariables {
public:
    explicit LocalVariables(storage::Databases& databases) : databases_(databases) {}

    // Declares it. One that the workflow has already gets this type and default.
    void AddLocalVariable(LocalVariable variable);
    std::optional<LocalVariable> GetLocalVariableByUser(std::int64_t workflow_id, std::string_view name,
                                                        std::string_view project);
    std::vector<LocalVariable> GetAllLocalVariableList(std::string_view project, std::int64_t workflow_id);  // by name
    // Returns how many there were.
    std::int64_t DeleteLocalVariables(std::string_view project, std::int64_t workflow_id,
                                      const std::vector<std::string>& names);

    // Gives the run what its workflow's variables hold until it sets them. Call it, without the run's lock, before a
    // step that reads variables.
    void ReadInitialValues(Run& run);

    // The values that a run has set, by name.
    std::vector<LocalVariableInst> GetAllLocalVariableInstList(const std::string& project,
                                                               std::string_view execution_uid);

private:
    storage::Databases& databases_;
};

}  // namespace runs
