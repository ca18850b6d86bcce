/*
 * Declares the class behind the variable routes. Register adds both groups of them, and their
 * handlers capture `this`, so the object and what it refers to must outlive the routes.
 */
#pragma once

namespace accounts {
class EnvVars;
}
namespace runs {
class LocalVariables;
}
namespace workflows {
class Workflows;
}

namespace api {

class Routes;

// The variables of projects, and those that single workflows declare.
class VariableApi {
public:
    VariableApi(accounts::EnvVars& env_vars, runs::LocalVariables& local_variables, workflows::Workflows& workflows)
        : env_vars_(env_vars), local_variables_(local_variables), workflows_(workflows) {}

    void Register(Routes& routes);

private:
    void RegisterEnvVariables(Routes& routes);
    void RegisterLocalVariables(Routes& routes);

    // Variables of a project.
    accounts::EnvVars& env_vars_;
    // Declarations of workflows, and the values that runs hold.
    runs::LocalVariables& local_variables_;
    // Tells which project a workflow belongs to.
    workflows::Workflows& workflows_;
};

}  // namespace api
