import type { Tab } from "../../layout/PageHeader.vue";
import { t } from "../../state/language";

export const workflowTabs = (): Tab[] => [
  ["/workflow_list", t("workflows.own")],
  ["/workflow_list/examples", t("examples.title")],
  ["/workflow_list/templates", t("templates.title")],
  ["/workflow_list/calls", t("calls.title")],
  ["/workflow_list/daemons", t("daemons.title")],
];

export const apiTabs = (): Tab[] => [
  ["/api_list", t("api.title")],
  ["/api_list/mcp", t("mcp_servers.title")],
  ["/api_list/sockets", t("sockets.title")],
];
