import type { Tab } from "../../layout/PageHeader.vue";
import { t } from "../../state/language";

export const overviewTabs = (): Tab[] => [
  ["/run_overview", t("run_overview")],
  ["/run_overview/callers", t("callers.title")],
];
