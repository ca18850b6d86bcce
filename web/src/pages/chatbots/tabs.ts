import { t } from "../../state/language";
import type { Tab } from "../../layout/PageHeader.vue";

export const botTabs = (): Tab[] => [
  ["/chatbot_list", t("chatbots.commands")],
  ["/chatbot_list/figures", t("chatbots.usage")],
];
