import { Menu } from "@element-plus/icons-vue";
import type { Component } from "vue";
import { icons, types } from "virtual:node-types";
import { language } from "../state/language";

type Texts = Record<string, string>;

export interface Setting {
  key: string;
  kind: string;
  initial: unknown;
  choices?: string[];
  required?: boolean;
  // How the server writes values into it: "", "none", "json" or "url".
  escaping?: string;
  // Other settings and the values with which this one counts.
  when?: Record<string, string>;
  title: Texts;
  help?: Texts;
}

// What a kind of node is, as the file beside its source says.
export interface NodeType {
  key: string;
  group: string;
  ico: string;
  starts?: boolean;
  branches?: boolean;
  outlets?: string[];
  fast?: boolean;
  settings?: Setting[];
  title: Texts;
  help?: Texts;
  // Further words that find it, parted by commas.
  keywords?: Texts;
}

const byKey = new Map(types.map((type) => [type.key, type]));

export const nodeTypes = types;
export const findType = (key: string): NodeType | undefined => byKey.get(key);
export const typeIcon = (key: string): Component => icons[byKey.get(key)?.ico ?? ""] ?? Menu;

// A description's text in the current language.
export const inWords = (texts: Texts | undefined): string => texts?.[language.value] ?? texts?.en ?? "";
export const typeTitle = (key: string): string => inWords(byKey.get(key)?.title) || key;

// Whether other programs start a workflow that begins with this kind by calling an address of its own.
export const isApi = (key: string): boolean => key === "sync-api" || key === "async-api";

export const hasAddress = (key: string): boolean => isApi(key) || key === "mcp-trigger";

// The callers of these kinds wait for the run's answer, for `callTimeout` seconds.
export const keepsCallerWaiting = (key: string): boolean => key === "sync-api" || key === "mcp-trigger";
export const callTimeout = 10;

// Nothing has run before a trigger: it reads its settings as they stand.
export const takesValues = (key: string): boolean => byKey.get(key)?.group !== "triggers";

const silent = [
  "do-nothing",
  "end-for-loop",
  "event-gateway",
  "interval",
  "parallel",
  "start-trigger",
  "stop",
  "throw-exception",
];

// Whether it has something to hand on, besides the way that it takes.
export const givesOutput = (key: string): boolean => !silent.includes(key) && !byKey.get(key)?.outlets?.length;

// Whether a setting counts beside the others. One that a document leaves out has its initial value.
export function counts(
  setting: Setting,
  { template, parameters }: { template: string; parameters: Record<string, unknown> },
): boolean {
  const initial = (key: string) => findType(template)?.settings?.find((other) => other.key === key)?.initial;
  return Object.entries(setting.when ?? {}).every(([key, value]) => (parameters[key] || initial(key)) === value);
}
