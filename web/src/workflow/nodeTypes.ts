import { Menu } from "@element-plus/icons-vue";
import { shallowRef, type Component } from "vue";
import { icons, types } from "virtual:node-types";
import { language, t } from "../state/language";

type Texts = Record<string, string>;

export interface Setting {
  key: string;
  kind: string;
  initial: unknown;
  choices?: string[];
  // Offered, too, by a server that has cloud functions.
  cloudChoices?: string[];
  required?: boolean;
  // The key of another setting that may be filled in its place.
  instead?: string;
  // How the server writes values into it: "", "none" or "url".
  escaping?: string;
  // The key of the setting with the headers whose Content-Type says so instead.
  typedBy?: string;
  // The setting applies only while these other settings have these values.
  when?: Record<string, string>;
  // And only while none of these has this value.
  unless?: Record<string, string>;
  // False of a switch: a node on which it is on needs the engine "standard".
  fast?: boolean;
  // Its choices are shown as they stand.
  ownWords?: boolean;
  // Of a number that the node's card shows: "second".
  unit?: string;
  // Of a number.
  max?: number;
  // Of a schedule: it takes words such as "@daily" and "mon", too.
  words?: boolean;
  // Of a start by anybody: with another value than its initial one, only those begin runs whom the author knows.
  admitsSome?: boolean;
  title: Texts;
  help?: Texts;
}

// What a kind of node is, as the file beside its source says. src/workflows/document/node_types.h explains the members.
export interface NodeType {
  key: string;
  group: string;
  ico: string;
  starts?: boolean;
  stays?: boolean;
  branches?: boolean;
  joins?: boolean;
  races?: boolean;
  outlets?: string[];
  fast?: boolean;
  effect?: string;
  pool?: string;
  byMembers?: boolean;
  byAnybody?: boolean;
  api?: boolean;
  address?: string;
  callerWaits?: boolean;
  catchesErrors?: boolean;
  endsLoop?: boolean;
  tool?: string;
  repliesTo?: string;
  answers?: boolean;
  givesOutput?: boolean;
  example?: Record<string, unknown>;
  // What its example doesn't tell.
  output?: string;
  oneAtATime?: boolean;
  language?: string;
  // The member of its output that a language model has written. Expressions read into it where it is JSON.
  modelText?: string;
  remark?:
    | "callback-address"
    | "http-status"
    | "child-status"
    | "asks-people"
    | "unread-feeds"
    | "unsent-files"
    | "earlier-run"
    | "more-rows"
    | "unknown-rows"
    | "left-to-people";
  // Only for a server that has cloud functions.
  cloud?: boolean;
  custom?: boolean;
  // Of a kind that people of another project wrote: who, or "" for somebody who has left.
  foreignMaker?: string;
  // No new node can be of this kind.
  withdrawn?: boolean;
  // Nor does one that is there work.
  off?: boolean;
  converses?: boolean;
  frequent?: boolean;
  rank?: number;
  settings?: Setting[];
  title: Texts;
  help?: Texts;
  // Further search words, separated by commas.
  keywords?: Texts;
}

// The built-in kinds, and what all have in common that people wrote themselves.
export const nodeTypes = types.filter((type) => !type.custom);
export const customBase: NodeType = types.find((type) => type.custom)!;

// Those of the open project; unknown until they are loaded.
export const customTypes = shallowRef<NodeType[]>();
export const allTypes = (): NodeType[] => [...nodeTypes, ...(customTypes.value ?? [])];

const byKey = new Map(nodeTypes.map((type) => [type.key, type]));

export const isBuiltIn = (key: string): boolean => byKey.has(key);
export const findType = (key: string): NodeType | undefined =>
  byKey.get(key) ?? customTypes.value?.find((type) => type.key === key);

// Custom kinds don't describe which of their settings hold a secret, so names must do.
export const namesSecret = (key: string): boolean =>
  ["header_token", "header_password", "password", "token"].includes(key);
// The server masks the same ones.
export function isSecret(template: string, key: string): boolean {
  const type = findType(template);
  if (!type || type.custom) return namesSecret(key);
  return Boolean(type.settings?.some((setting) => setting.key === key && setting.kind === "password"));
}

export const iconNames = Object.keys(icons);
export const iconNamed = (name: string): Component => icons[name] ?? Menu;
export const typeIcon = (key: string): Component => iconNamed(findType(key)?.ico ?? "");

// A description's text in the current language.
export const inWords = (texts: Texts | undefined): string => texts?.[language.value] ?? texts?.en ?? "";
export const typeTitle = (key: string): string => inWords(findType(key)?.title) || key;

// Whose a kind of another project is; "" for all others. It may bear any name and icon, also those of a built-in one, so
// wherever its name says what a node does, this stands beside it.
export function originOf(key: string): string {
  const maker = findType(key)?.foreignMaker;
  if (maker === undefined) return "";
  return maker ? t("custom_nodes.foreign", { name: maker }) : t("custom_nodes.foreign_left");
}

// Whether other programs start a workflow that begins with this kind by calling an address of its own.
export const isApi = (key: string): boolean => Boolean(findType(key)?.api);

export const hasAddress = (key: string): boolean => isApi(key) || Boolean(findType(key)?.address);

// The kind of credential that describes the bot to which people write to start a workflow of this kind.
export function botCredential(key: string): string | undefined {
  const type = findType(key);
  if (key === "weixin-official-account-trigger") return "weixin-official-account";
  return type?.starts ? type.settings?.find(({ kind }) => kind === "credential")?.choices?.[0] : undefined;
}

// Whether saving compiles code of this kind, which takes its time.
export const isCompiled = (key: string): boolean =>
  Boolean(findType(key)?.settings?.some(({ kind }) => kind === "source"));

// Whether nodes of this kind wait for branches that lead to them.
export const joinsBranches = (key: string): boolean => Boolean(findType(key)?.joins);

// The callers of these kinds wait for the run's answer.
export const keepsCallerWaiting = (key: string): boolean => Boolean(findType(key)?.callerWaits);
// For so many seconds, by the kinds of the workflow's nodes. Another workflow that it calls may ask a model, too.
export const callTimeout = (kinds: string[]): number => {
  const mayAskModel = (type?: NodeType) => type?.modelText || type?.settings?.some(({ kind }) => kind === "workflow");
  return kinds.some((key) => mayAskModel(findType(key))) ? 120 : 10;
};

// Whether a workflow with this start has runs: one that only keeps a script going has none.
export const startsRuns = (key: string): boolean => !findType(key)?.stays || givesOutput(key);

// The title of the first kind that has a trait, for texts that recommend it.
export const titleOfKind = (has: (type: NodeType) => unknown): string => inWords(nodeTypes.find(has)?.title);

// Kinds without a rank come last.
export const byRank = (one: NodeType, other: NodeType): number =>
  (one.rank ?? nodeTypes.length) - (other.rank ?? nodeTypes.length);

// Nothing has run before a trigger: it reads its settings as they stand.
export const takesValues = (key: string): boolean => findType(key)?.group !== "triggers";

// Whether it has an output for later nodes. That of a node that chooses a branch is mostly just its choice.
export const givesOutput = (key: string): boolean => findType(key)?.givesOutput ?? !findType(key)?.outlets?.length;

// In which way a node runs its code.
export const wayOf = (key: string, parameters: Record<string, unknown>): string =>
  findType(key)?.language ?? String(parameters.language ?? "");

// Whether a setting applies, given the others. One that a document leaves out has its initial value.
export function counts(
  setting: Setting,
  { template, parameters }: { template: string; parameters: Record<string, unknown> },
): boolean {
  const initial = (key: string) => findType(template)?.settings?.find((other) => other.key === key)?.initial;
  const holds = ([key, value]: [string, string]) => String(parameters[key] || initial(key)) === value;
  return Object.entries(setting.when ?? {}).every(holds) && !Object.entries(setting.unless ?? {}).some(holds);
}
