import type { Tab } from "../../layout/PageHeader.vue";
import { isAdministrator } from "../../session/session";
import { t } from "../../state/language";

export const accountTabs = (): Tab[] => [
  ["/setting", t("account")],
  // These settings hold for the whole server.
  ...(isAdministrator.value ? [["/setting/voice", t("voice.title")] satisfies Tab] : []),
  ["/setting/system", t("system.title")],
];
