#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "storage/record.h"

namespace workflows {

inline constexpr std::string_view kMcpTrigger = "mcp-trigger";
inline constexpr std::string_view kMcpTool = "mcp-tool";

// A workflow as the server of tools that agents see.
struct MCP {
    std::int64_t id = 0;
    std::string project;
    std::int64_t workflowId = -1;
    std::string triggerToken;
    std::string name;
    std::string type;
    std::string token;  // which agents must send; empty admits all that know the address
    base::Time createAt;
    base::Time updateAt;

    static storage::Layout Table();
};
BOOST_DESCRIBE_STRUCT(MCP, (), (id, project, workflowId, triggerToken, name, type, token, createAt, updateAt))

// One of its tools. It keeps its id as long as its name.
struct MCPTool {
    std::int64_t id = 0;
    std::string project;
    std::int64_t workflowId = -1;
    std::string appinstid;  // the node behind which its branch begins
    std::string triggerToken;
    std::string serverName;
    std::string name;
    std::string desc;
    bool isAuto = false;  // it follows from a document
    std::string inputSchema;
    base::Time createAt;
    base::Time updateAt;

    static storage::Layout Table();
    // What a save leaves as it is.
    static constexpr std::string_view kStaying[] = {"project", "workflowId", "name"};
};
BOOST_DESCRIBE_STRUCT(MCPTool, (),
                      (id, project, workflowId, appinstid, triggerToken, serverName, name, desc, isAuto, inputSchema,
                       createAt, updateAt))

// What a tool takes, as a JSON schema; other members of a schema are dropped.
struct ToolInputSchema {
    json::Object defs;
    std::string type;
    json::Object properties;
    std::vector<std::string> required;

    static constexpr json::KeyName kJsonNames[] = {{"defs", "$defs"}};
    static constexpr std::string_view kJsonOptional[] = {"defs", "properties", "required"};
};
BOOST_DESCRIBE_STRUCT(ToolInputSchema, (), (defs, type, properties, required))

// Why no agent can call such a tool; "" when it can.
std::string_view ProblemOfMcpTool(std::string_view name, std::string_view desc);

}  // namespace workflows
