import { publicAddress } from "../api/call";
import { t } from "../state/language";
import { credentialKinds, findKind, inCatalogue } from "./kinds";

export interface Platform {
  // By which the server lists its commands.
  key: string;
  // The kind of credential that describes its bots.
  credential: string;
  hasAccounts: boolean;
}

// The platforms on which people write to bots, those with commands first.
export const platforms: Platform[] = credentialKinds
  .flatMap(({ key, bot }) =>
    bot?.platform ? [{ key: bot.platform, credential: key, hasAccounts: Boolean(bot.hasAccounts) }] : [],
  )
  .sort((one, other) => Number(one.hasAccounts) - Number(other.hasAccounts));

export const platformName = (key: string): string =>
  platforms.some((platform) => platform.key === key) ? t(`chatbots.on_${inCatalogue(key)}`) : key;

const findBot = (kind: string) => findKind(kind)?.bot;

// What to do at the platform so that people can write to a bot.
export const setupSteps = (kind: string): string[] =>
  Array.from({ length: findBot(kind)?.steps ?? 0 }, (_, index) => t(`bot_setup.${inCatalogue(kind)}_${index + 1}`));

// The account of a credential with these parameters; "" while one is missing.
export function accountOf(kind: string, parameters: Record<string, unknown>): string {
  const parts = (findBot(kind)?.callback?.account ?? []).map((key) => String(parameters[key] ?? "").trim());
  return parts.every(Boolean) ? parts.join("/") : "";
}

// The account in the entry of a credential in a list, where other words may stand before it.
export const accountIn = (kind: string, others: string): string =>
  others
    .split("/")
    .slice(-(findBot(kind)?.callback?.account.length ?? 1))
    .join("/");

export function callbackAddress(kind: string, account: string): string {
  const callback = findBot(kind)?.callback;
  return callback && account ? publicAddress(callback.path + account) : "";
}
