import type { Tab } from "../../layout/PageHeader.vue";
import { t } from "../../state/language";

export const projectTabs = (): Tab[] => [
  ["/project_list", t("projects.all")],
  ["/project_list/alerts", t("alerts.title")],
  ["/project_list/models", t("models.title")],
  ["/project_list/search", t("web_search.title")],
];
