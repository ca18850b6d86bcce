import type { Tab } from "../../layout/PageHeader.vue";
import { t } from "../../state/language";

export const botTabs = (): Tab[] => [
  ["/chatbot_list", t("chatbots.commands")],
  ["/chatbot_list/figures", t("chatbots.usage")],
];
