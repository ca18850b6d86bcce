#include "workflows/bundle.h"

#include "workflows/bindings/mcp_servers.h"
#include "workflows/bindings/published_apis.h"
#include "workflows/bindings/trigger_tokens.h"
#include "workflows/definitions.h"
#include "workflows/document/node_types.h"
#include "workflows/workflow_saver.h"
#include "workflows/workflows.h"

namespace workflows {

Bundle::Bundle(storage::Databases& databases, state::Bundle& state, const config::Catalogues& catalogues)
    : types(services_.Make<NodeTypes>(NodeTypeFiles())),
      store(services_.Make<Workflows>(databases)),
      definitions(services_.Make<Definitions>(store, types)),
      publishedApis(services_.Make<PublishedApis>(databases, catalogues)),
      mcpServers(services_.Make<McpServers>(databases, catalogues)),
      triggerTokens(services_.Make<TriggerTokens>(databases, *state.broadcast)),
      saver(services_.Make<WorkflowSaver>(databases, state, store, types)) {
    saver.Bind(publishedApis);
    saver.Bind(mcpServers);
}

}  // namespace workflows
