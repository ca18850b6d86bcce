import { t } from "../../state/language";
import type { Tab } from "../PageHeader.vue";

export const accountTabs = (): Tab[] => [
  ["/setting", t("account")],
  ["/setting/voice", t("voice.title")],
  ["/setting/system", t("system.title")],
];
