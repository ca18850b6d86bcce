import { publicAddress } from "../api/call";
import { t } from "../state/language";
import type { KindKey } from "./kinds";

interface Bot {
  // The kind that describes such a bot.
  credential: KindKey;
  // What to do at the platform so that people can write to it.
  steps: () => string[];
  // Where the platform calls this server, if it doesn't learn that from it. What follows names the account.
  callback: { path: string; account: string[] } | undefined;
}

export interface Platform extends Bot {
  // By which the server lists its commands.
  key: string;
  name: () => string;
  // The platform itself keeps a list of accounts in place of commands, and only shows it to who has an app there.
  hasAccounts: boolean;
}

// The platforms on which people write to bots.
export const platforms: Platform[] = [
  {
    key: "telegram",
    name: () => t("chatbots.on_telegram"),
    hasAccounts: false,
    credential: "telegram",
    steps: () => [t("bot_setup.telegram_1"), t("bot_setup.telegram_2")],
    callback: undefined,
  },
  {
    key: "dingtalk",
    name: () => t("chatbots.on_dingtalk"),
    hasAccounts: false,
    credential: "dingtalk-app",
    steps: () => [t("bot_setup.dingtalk_app_1"), t("bot_setup.dingtalk_app_2"), t("bot_setup.dingtalk_app_3")],
    callback: undefined,
  },
  {
    key: "feishu",
    name: () => t("chatbots.on_feishu"),
    hasAccounts: false,
    credential: "feishu-app",
    steps: () => [t("bot_setup.feishu_app_1"), t("bot_setup.feishu_app_2"), t("bot_setup.feishu_app_3")],
    callback: undefined,
  },
  {
    key: "wecom-aibot",
    name: () => t("chatbots.on_wecom_aibot"),
    hasAccounts: false,
    credential: "wecom-aibot",
    steps: () => [t("bot_setup.wecom_aibot_1")],
    callback: undefined,
  },
  {
    key: "weixin-kefu",
    name: () => t("chatbots.on_weixin_kefu"),
    hasAccounts: true,
    credential: "weixin-work",
    steps: () => [t("bot_setup.weixin_work_1"), t("bot_setup.weixin_work_2"), t("bot_setup.weixin_work_3")],
    callback: { path: "/v1/weixin_work/callback/", account: ["corp_id", "agent_id"] },
  },
];

// It knows no commands.
const officialAccount: Bot = {
  credential: "weixin-official-account",
  steps: () => [t("bot_setup.weixin_official_account_1"), t("bot_setup.weixin_official_account_2")],
  callback: { path: "/v1/wx_official_account/callback/", account: ["appid"] },
};

const findBot = (kind: string) => [...platforms, officialAccount].find(({ credential }) => credential === kind);

export const setupSteps = (kind: string): string[] => findBot(kind)?.steps() ?? [];

// The account of a credential with these parameters; "" while one is missing.
export function accountOf(kind: string, parameters: Record<string, unknown>): string {
  const parts = (findBot(kind)?.callback?.account ?? []).map((key) => String(parameters[key] ?? "").trim());
  return parts.every(Boolean) ? parts.join("/") : "";
}

// The same from the entry of a credential in a list, where other words may stand before it.
export const accountIn = (kind: string, others: string): string =>
  others
    .split("/")
    .slice(-(findBot(kind)?.callback?.account.length ?? 1))
    .join("/");

export function callbackAddress(kind: string, account: string): string {
  const callback = findBot(kind)?.callback;
  return callback && account ? publicAddress(callback.path + account) : "";
}
