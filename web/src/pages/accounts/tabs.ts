import { t } from "../../state/language";
import { isAdministrator } from "../../session/session";
import type { Tab } from "../../layout/PageHeader.vue";

export const accountTabs = (): Tab[] => [
  ["/setting", t("account")],
  // These settings hold for the whole server.
  ...(isAdministrator.value ? [["/setting/voice", t("voice.title")] satisfies Tab] : []),
  ["/setting/system", t("system.title")],
];
