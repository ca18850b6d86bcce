import { t } from "../../state/language";
import type { Tab } from "../../layout/PageHeader.vue";

export const overviewTabs = (): Tab[] => [
  ["/run_overview", t("run_overview")],
  ["/run_overview/callers", t("callers.title")],
];
