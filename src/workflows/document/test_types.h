/*
 * Gives tests a small, fixed set of node kinds and a short way from JSON text to a WorkflowData,
 * so that their results don't change with the descriptions of the real nodes.
 */
#pragma once

#include <string_view>

#include "workflows/document/document.h"
#include "workflows/document/node_types.h"

namespace workflows {

// A few kinds of nodes, enough for documents in tests.
inline const NodeTypes& TestTypes() {
    // An entry names just the traits in which it differs from the defaults. "interval" is closed
    // to the fast engine as a whole, "say" just through its setting "wait".
    static constexpr base::EmbeddedFile files[] = {
        {"crontab.json", R"({"key":"crontab","group":"triggers","starts":true,"settings":[{"key":"allow_repeated"}]})"},
        {"start.json", R"({"key":"start-trigger","group":"triggers","starts":true})"},
        {"sync.json", R"({"key":"sync-api","group":"triggers","starts":true,"api":true})"},
        {"mcp.json", R"({"key":"mcp-trigger","group":"triggers","starts":true,"branches":true})"},
        {"tool.json", R"({"key":"mcp-tool","group":"triggers"})"},
        {"error.json", R"({"key":"error-trigger","group":"triggers","catchesErrors":true})"},
        {"nothing.json", R"({"key":"do-nothing","group":"flow"})"},
        {"call.json", R"({"key":"call","group":"services","remark":"http-status"})"},
        {"interval.json", R"({"key":"interval","group":"flow","fast":false})"},
        {"say.json", R"({"key":"say","group":"chat","settings":[{"key":"wait","kind":"switch","fast":false}]})"},
        {"if.json", R"({"key":"IF","group":"flow","branches":true,"outlets":["true","false"]})"},
    };
    // Built on the first call and shared by later ones, so the reference stays good for the rest
    // of the run. A mistake in the texts above throws out of the test that calls this first.
    static const NodeTypes types(files);
    return types;
}

inline WorkflowData ReadDocument(std::string_view text) { return json::To<WorkflowData>(json::Parse(text)); }

}  // namespace workflows
