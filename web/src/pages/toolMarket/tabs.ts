import type { Tab } from "../../layout/PageHeader.vue";
import { t } from "../../state/language";

export const marketTabs = (): Tab[] => [
  ["/tool_market", t("skills.title")],
  ["/tool_market/servers", t("external_servers.title")],
  ["/tool_market/workflows", t("external_servers.workflows")],
];
