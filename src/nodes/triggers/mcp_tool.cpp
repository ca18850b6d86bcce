#include "nodes/nodes.h"
#include "workflows/bindings/mcp.h"

namespace nodes {
namespace {

// Declares one tool of the workflow's MCP server, and hands its call on to the nodes behind it.
class McpTool final : public engine::BaseApp {
public:
    explicit McpTool(const engine::NodeSetup& setup) : BaseApp(setup), saved_(App().parameters) {
        const auto problem = workflows::ProblemOfMcpTool(saved_.Text("name"), saved_.Text("desc"));
        if (!problem.empty()) Refuse(problem, base::Because("incomplete"));
    }

    engine::Outcome Run() override {
        return Done(Execution().IsTest() ? engine::StrToJsonObj(saved_.Text("debug")) : TriggerData());
    }

private:
    const engine::Settings saved_;  // expressions in them are not resolved
};

}  // namespace

void AddMcpTool(engine::Factory& factory, const Services&) { factory.Add<McpTool>(std::string(workflows::kMcpTool)); }

}  // namespace nodes
