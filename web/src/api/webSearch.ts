import { call } from "./call";

export type Provider = "browser" | "yuanbao" | "deepseek";

export interface SearchSetting {
  provider: Provider;
  fallbackBrowser: boolean;
  yuanbao: Record<string, unknown>;
  deepseek: Record<string, unknown>;
  browser: { engines: string[] | null; [option: string]: unknown };
  apiKeyMaskedByProvider: Record<string, string>;
}

export interface Engine {
  key: string;
  name: string;
}

interface Counts {
  last7dSuccess: number;
  last7dFail: number;
}

export interface Trial {
  engine: string;
  elapsedMs: number;
  items: { title: string; url: string; snippet: string; site: string }[];
}

type Wanted = Omit<SearchSetting, "apiKeyMaskedByProvider"> & { apiKey: string };

export const fetchSearchSetting = () => call<SearchSetting>("user/get_web_search_setting");
export const fetchEngines = async () => (await call<{ engines: Engine[] }>("user/get_web_search_options")).engines;
export const fetchSearchUsage = async () => (await call<{ overall: Counts }>("user/get_web_search_usage")).overall;
export const storeSearchSetting = (setting: Wanted) => call("user/set_web_search_setting", { body: setting });
export const trySearch = (setting: Wanted, keyword: string) =>
  call<Trial>("user/test_web_search_setting", { body: { ...setting, keyword }, patient: true });
