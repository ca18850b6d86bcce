/*
 * Builds a fixed three-node workflow, "start" to "check" to "out", stores it in the test services
 * and returns the request that starts a run of it. The request brings an amount of 12, which
 * passes the condition of more than 10, so the way to the output node is taken.
 */
#pragma once

#include <string>
#include <string_view>

#include "server/tests/test_services.h"

namespace bench {

// The workflow whose runs are measured: a trigger, a condition and an output.
inline workflows::WorkflowData Document(std::string_view engine) {
    workflows::WorkflowData document{.name = "bench", .engine = std::string(engine)};
    // Each link is written down twice for the condition: in `connections` and in its "true"
    // parameter. A node that gets another instId needs the change there and in the
    // {{start.output...}} placeholders as well.
    document.apps = {{.instId = "start",
                      .name = "start",
                      .template_ = "sync-api",
                      .positions = {0, 0},
                      .connections = {"check"},
                      .parameters = {{"module", "m"}, {"function", "f"}, {"method", "POST"}}},
                     {.instId = "check",
                      .name = "check",
                      .template_ = "IF",
                      .positions = {0, 0},
                      .connections = {"out"},
                      .parameters = {{"condition_list", json::Array{{{"type", "Number"},
                                                                     {"value1", "{{start.output.0.amount}}"},
                                                                     {"operation", "gt"},
                                                                     {"value2", "10"}}}},
                                     {"relation", "and"},
                                     {"true", "out"},
                                     {"false", ""}}},
                     {.instId = "out",
                      .name = "out",
                      .template_ = "workflow-output",
                      .positions = {0, 0},
                      .parameters = {{"workflow_output", "{\"hello\": \"{{start.output.0.name}}\"}"}}}};
    return document;
}

// The template of "out" with the name from the data in ThreeNodes filled in. Change one of the
// three and the others must follow, down to the space after the colon.
inline constexpr std::string_view kOutput = R"({"hello": "Ada"})";

// Stores it, and gives what starts a run of it.
inline runs::StartRequest ThreeNodes(server::TestServices& services, std::string_view engine) {
    auto row = workflows::MakeWorkflow("p", "u", Document(engine), services.types);
    return {.kind = runs::StartKind::Outside,
            .workflow = runs::StoredWorkflow(services.workflows.Store(std::move(row), "", "u")),
            .data = R"({"name": "Ada", "amount": 12})"};
}

}  // namespace bench
