/*
 * Runs through declaring, redeclaring, finding and deleting variables on a fresh database, and
 * checks that equal names in other workflows or projects stay apart.
 */
#include "runs/kept/local_variables.h"

#include <gtest/gtest.h>

#include "accounts/test_accounts.h"
#include "runs/schema.h"

namespace runs {
namespace {

TEST(LocalVariablesTest, BelongToOneWorkflowOfOneProject) {
    const storage::TestDatabase home;
    storage::Databases databases(home.Open());
    databases.Main().Prepare(Tables());
    LocalVariables variables(databases);
    const auto names = [&](const char* project, int workflow) {
        return accounts::Each(variables.GetAllLocalVariableList(project, workflow), &LocalVariable::variableName);
    };
    using Names = std::vector<std::string>;

    // Added out of order, so that the list below shows the sorting by name.
    for (const char* name : {"b", "a", "c"})
        variables.AddLocalVariable({.workflowId = 1, .project = "p", .variableName = name, .variableValue = "0"});
    variables.AddLocalVariable({.workflowId = 2, .project = "p", .variableName = "a", .variableValue = "2"});
    // Workflow 1 has "a" already: its value goes from "0" to "1", no second row appears, and the
    // "a" of workflow 2 keeps "2".
    variables.AddLocalVariable({.workflowId = 1, .project = "p", .variableName = "a", .variableValue = "1"});
    EXPECT_EQ(variables.GetLocalVariableByUser(1, "a", "p").value().variableValue, "1");

    EXPECT_EQ(names("p", 1), (Names{"a", "b", "c"}));
    EXPECT_EQ(names("q", 1), Names());
    EXPECT_EQ(variables.GetLocalVariableByUser(2, "a", "p").value().variableValue, "2");
    EXPECT_FALSE(variables.GetLocalVariableByUser(2, "a", "q"));

    EXPECT_EQ(variables.DeleteLocalVariables("q", 1, {"a"}), 0);
    EXPECT_EQ(variables.DeleteLocalVariables("p", 1, {}), 0);
    // "x" doesn't exist and adds nothing to the count, hence 2 for three names.
    EXPECT_EQ(variables.DeleteLocalVariables("p", 1, {"a", "c", "x"}), 2);
    EXPECT_EQ(names("p", 1), Names{"b"});
    EXPECT_EQ(names("p", 2), Names{"a"});
}

}  // namespace
}  // namespace runs
