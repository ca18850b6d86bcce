import { publicAddress } from "../api/call";
import { t } from "../state/language";
import { inCatalogue } from "./kinds";

// What to do at the platform of a bot, in so many steps of the catalogues, by the kind of the bot's credential.
const steps: Record<string, number> = {
  telegram: 2,
  "dingtalk-app": 3,
  "feishu-app": 3,
  "wecom-aibot": 1,
  "weixin-work": 3,
  "weixin-official-account": 2,
};

export const setupSteps = (kind: string): string[] =>
  Array.from({ length: steps[kind] ?? 0 }, (_, at) => t(`bot_setup.${inCatalogue(kind)}_${at + 1}`));

// Where platforms call this server that don't learn its address from it. What follows names the account.
const callbacks: Record<string, { path: string; account: string[] }> = {
  "weixin-work": { path: "/v1/weixin_work/callback/", account: ["corp_id", "agent_id"] },
  "weixin-official-account": { path: "/v1/wx_official_account/callback/", account: ["appid"] },
};

// The account of a credential with these parameters; "" while one is missing.
export function accountOf(kind: string, parameters: Record<string, unknown>): string {
  const parts = (callbacks[kind]?.account ?? []).map((key) => String(parameters[key] ?? "").trim());
  return parts.every(Boolean) ? parts.join("/") : "";
}

// The same from the entry of a credential in a list, where other words may stand before it.
export const accountIn = (kind: string, others: string): string =>
  others
    .split("/")
    .slice(-(callbacks[kind]?.account.length ?? 1))
    .join("/");

export const callbackAddress = (kind: string, account: string): string =>
  callbacks[kind] && account ? publicAddress(callbacks[kind].path + account) : "";
