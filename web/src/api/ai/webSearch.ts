import { call, read } from "../call";
import type { Versioned } from "../versions";

export type Provider = "browser" | "yuanbao" | "deepseek";

export interface SearchSetting {
  provider: Provider;
  fallbackBrowser: boolean;
  yuanbao: {
    mode: number; // 0: pages, 1: pictures and videos, 2: both
    freshness: string;
    cnt: number; // 0: as many as the provider likes
    site: string;
    industry: string;
    timeout_sec: number;
  };
  deepseek: { count: number; need_content: boolean; timeout_sec: number };
  browser: { engines: string[] | null; auto_skip_intl: boolean; engine_timeout_sec: number };
  apiKeyMaskedByProvider: Record<string, string>;
}

export interface Engine {
  key: string;
  name: string;
  latinName: string;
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

// "d3", "m1", "y2", a date, or two: what the server takes.
export const isFreshness = (text: string) =>
  /^(d([1-9]|[12]\d|30)|m([1-9]|1[0-2])|y[1-5]|\d{4}-\d\d-\d\d(,\d{4}-\d\d-\d\d)?)?$/.test(text.trim());

export type WantedSearch = Omit<SearchSetting, "apiKeyMaskedByProvider"> & { apiKey: string };

export const fetchSearchSetting = () => read<SearchSetting & Versioned>("user/get_web_search_setting");
export const fetchEngines = async () => (await read<{ engines: Engine[] }>("user/get_web_search_options")).engines;
export const fetchSearchUsage = async () => (await read<{ overall: Counts }>("user/get_web_search_usage")).overall;
const storeSearchSetting = (_: unknown, setting: WantedSearch & { version: string }) =>
  call<Versioned>("user/set_web_search_setting", { body: setting });
export const searchThings = { fetch: fetchSearchSetting, change: storeSearchSetting };
export const trySearch = (setting: WantedSearch, keyword: string) =>
  call<Trial>("user/test_web_search_setting", { body: { ...setting, keyword }, patient: true });
