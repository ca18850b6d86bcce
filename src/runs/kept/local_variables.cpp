/*
 * Keeps the variables that workflows declare in the main database, and reads the values that runs
 * have set from the database of their project. ReadInitialValues links the two worlds of stored
 * and live data: it turns a workflow's declarations into a map and puts that into the run under
 * the run's lock.
 */
#include "runs/kept/local_variables.h"

namespace runs {

// Updates first and inserts only when no row has this workflow and name, both in one transaction.
// An existing row keeps its project.
void LocalVariables::AddLocalVariable(LocalVariable variable) {
    databases_.Main().Write([&](storage::Connection& connection) {
        if (connection.Update<LocalVariable>("variable_type=?, variable_value=? where workflow_id=? and "
                                             "variable_name=?",
                                             variable.variableType, variable.variableValue, variable.workflowId,
                                             variable.variableName) == 0)
            connection.Insert(variable);
    });
}

std::optional<LocalVariable> LocalVariables::GetLocalVariableByUser(std::int64_t workflow_id, std::string_view name,
                                                                    std::string_view project) {
    return databases_.Main().Read([&](storage::Connection& connection) {
        return connection.Find<LocalVariable>("where workflow_id=? and variable_name=? and project=?", workflow_id,
                                              name, project);
    });
}

std::vector<LocalVariable> LocalVariables::GetAllLocalVariableList(std::string_view project, std::int64_t workflow_id) {
    return databases_.Main().Read([&](storage::Connection& connection) {
        return connection.Select<LocalVariable>("where project=? and workflow_id=? order by variable_name", project,
                                                workflow_id);
    });
}

// A name that isn't declared adds 0, and a repeated one counts once, as its row is gone by then.
// Without names no transaction is started.
std::int64_t LocalVariables::DeleteLocalVariables(std::string_view project, std::int64_t workflow_id,
                                                  const std::vector<std::string>& names) {
    if (names.empty()) return 0;
    return databases_.Main().Write([&](storage::Connection& connection) {
        std::int64_t deleted = 0;
        for (const std::string& name : names)
            deleted += connection.Delete<LocalVariable>("where project=? and workflow_id=? and variable_name=?",
                                                        project, workflow_id, name);
        return deleted;
    });
}

void LocalVariables::ReadInitialValues(Run& run) {
    std::map<std::string, std::string> values;
    for (LocalVariable& variable : GetAllLocalVariableList(run.Record().project, run.Record().workflowId))
        values[variable.variableName] = std::move(variable.variableValue);
    // The query is done by now, so the lock is held only while the map is moved in. The map is
    // replaced as a whole, so variables deleted since an earlier call disappear from it.
    const std::lock_guard lock(run.mutex);
    run.initialValues = std::move(values);
}

std::vector<LocalVariableInst> LocalVariables::GetAllLocalVariableInstList(const std::string& project,
                                                                           std::string_view execution_uid) {
    return databases_.OfProject(project).Read([&](storage::Connection& connection) {
        return connection.Select<LocalVariableInst>("where project=? and execution_uid=? order by variable_name",
                                                    project, execution_uid);
    });
}

}  // namespace runs
