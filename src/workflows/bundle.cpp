/*
 * Makes the services for stored workflows and connects them with each other and with the accounts.
 * `services_` makes each one, the members are references to them, and later services take earlier
 * ones as arguments. The constructor's body then binds the published APIs and MCP servers to
 * `saver`, and adds two data owners to the accounts.
 */
#include "workflows/bundle.h"

#include "accounts/accounts.h"
#include "accounts/data_owners.h"
#include "config/settings.h"
#include "workflows/bindings/mcp_servers.h"
#include "workflows/bindings/published_apis.h"
#include "workflows/bindings/trigger_tokens.h"
#include "workflows/custom_apps/custom_apps.h"
#include "workflows/definitions.h"
#include "workflows/document/node_types.h"
#include "workflows/templates/templates.h"
#include "workflows/workflow_saver.h"
#include "workflows/workflows.h"

namespace workflows {

// Members are initialised in the order of their declaration, not of this list: `services_` must
// stay first, and `store` and `types` before `definitions` and `saver`.
Bundle::Bundle(storage::Databases& databases, state::Bundle& state, accounts::Accounts& accounts, http::Client& client,
               const config::Catalogues& catalogues, const config::CmdFlag& settings)
    : types(services_.Make<NodeTypes>(NodeTypeFiles())),
      customApps(services_.Make<CustomApps>(databases)),
      store(services_.Make<Workflows>(databases)),
      definitions(services_.Make<Definitions>(store, types)),
      publishedApis(services_.Make<PublishedApis>(databases, catalogues)),
      mcpServers(services_.Make<McpServers>(databases, catalogues)),
      triggerTokens(services_.Make<TriggerTokens>(databases, *state.broadcast)),
      saver(services_.Make<WorkflowSaver>(databases, state, store, types)),
      templates(services_.Make<Templates>(databases, client, settings.templateServiceUrl)) {
    saver.Bind(publishedApis);
    saver.Bind(mcpServers);
    accounts.dataOwners.Add(customApps);
    accounts.dataOwners.Add(saver);
}

}  // namespace workflows
