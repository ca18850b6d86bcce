import type { Column } from "../api/workspace/dataTables";
import { t } from "../state/language";
import type { Setting } from "./nodeTypes";
import { asText, expressionsIn } from "./values/expression";

// What settings refer to outside of the document. A list that isn't known is left out, and references to it are not
// reported as faults.
export interface Resources {
  credentials?: Credential[];
  workflows?: { id: number; name: string; enabled: boolean }[];
  forms?: { uid: string; name: string }[];
  snippets?: { id: number; filename: string; filepath: string; language: string }[];
  knowledge?: { id: number; name: string }[];
  agents?: { uid: string; name: string; runsCommands: boolean; isDefault: boolean }[];
  skills?: { dir: string; name: string }[];
  mcpTools?: { id: number; name: string; workflow: { id: number; name: string } }[];
  dataTables?: { uid: string; name: string; columns: Column[] }[];
  workflowVariables?: { variableKey: string; variableValue: string }[];
  projectVariables?: { key: string; value: string }[];
}

interface Credential {
  id: number;
  name: string;
  template: string;
  others: string;
  default: boolean;
}

export interface Offer {
  value: string | number;
  name: string;
}

export const withUid = (all?: { uid: string; name: string }[]) => all?.map(({ uid, name }) => ({ value: uid, name }));
export const withId = (all?: { id: number; name: string }[]) => all?.map(({ id, name }) => ({ value: id, name }));

// From which list settings of these kinds choose, and what it offers.
export const offers: Record<string, { list: keyof Resources; of: (known: Resources) => Offer[] | undefined }> = {
  agent: { list: "agents", of: ({ agents }) => withUid(agents) },
  agents: { list: "agents", of: ({ agents }) => withUid(agents) },
  knowledges: { list: "knowledge", of: ({ knowledge }) => withId(knowledge) },
  "mcp-tools": {
    list: "mcpTools",
    of: ({ mcpTools }) =>
      mcpTools?.map(({ id, name, workflow }) => ({ value: id, name: `${workflow.name} › ${name}` })),
  },
  skills: { list: "skills", of: ({ skills }) => skills?.map(({ dir, name }) => ({ value: dir, name })) },
  workflows: { list: "workflows", of: ({ workflows }) => withId(workflows) },
};

// The editor stores the way to each tool. Only the tool itself is a number there.
export const toolsIn = (paths: unknown): number[] =>
  Array.isArray(paths) ? paths.flat().filter((part) => typeof part === "number") : [];
export const pathsTo = (tools: unknown[], { mcpTools }: Resources): [string, number][] =>
  tools.map((id) => [String(mcpTools?.find((tool) => tool.id === id)?.workflow.id ?? ""), Number(id)]);

// Stands for the credential that the project has marked as its default.
export const projectDefault = -1;

export const findCredential = (all: Credential[], kinds: string[], id: number): Credential | undefined =>
  all.find((each) => kinds.includes(each.template) && (id > 0 ? each.id === id : each.default)) ??
  // A project's key for a provider of language models does for the nodes of that provider, too.
  all.find(({ template, others }) => id <= 0 && template === "llm-apikey" && kinds.includes(`${others}-apikey`));

// The name of the variable that an expression reads, if there is no such variable.
export function missingVariable(expression: string, resources: Resources): string | undefined {
  const [first, scope, ...path] = expression.split(".");
  if (first !== "var") return undefined;
  const name = scope === "env" ? path.join(".") : path[0];
  const known = { env: resources.projectVariables?.map(({ key }) => key), local: declared(resources) }[scope];
  return known?.includes(name) === false ? name : undefined;
}

const declared = ({ workflowVariables }: Resources) => workflowVariables?.map(({ variableKey }) => variableKey);

// In words: a variable that a value reads is gone.
export function variableProblem(value: unknown, resources: Resources): string {
  const name = expressionsIn(asText(value))
    .map((expression) => missingVariable(expression, resources))
    .find(Boolean);
  return name ? t("field.variable_gone", { name }) : "";
}

// In words: what was chosen in a setting is gone, or can't be used.
export function choiceProblem({ kind, choices = [], initial }: Setting, value: unknown, resources: Resources): string {
  const { credentials, dataTables, forms, knowledge, snippets, workflows } = resources;
  const text = asText(value);
  if (!text || expressionsIn(text).length > 0) return "";
  if (kind === "variable" && declared(resources)?.includes(text) === false)
    return t("field.variable_gone", { name: text });
  // A node that doesn't begin with the project's default never takes it.
  const lacksDefault = Number(text) <= 0 && initial !== projectDefault;
  if (kind === "credential" && credentials && (lacksDefault || !findCredential(credentials, choices, Number(text))))
    return t("mend.gone");
  const hasGone = (path: unknown) => snippets?.some(({ filepath }) => filepath === path) === false;
  if ((kind === "snippet" || kind === "snippets") && [value].flat().some(hasGone)) return t("mend.gone");
  if (kind === "form" && forms?.some(({ uid }) => uid === text) === false) return t("mend.gone");
  if (kind === "data-table" && dataTables?.some(({ uid }) => uid === text) === false) return t("mend.gone");
  if (kind === "knowledge" && Number(text) && knowledge?.some(({ id }) => id === Number(text)) === false)
    return t("mend.gone");
  const offered = kind in offers && offers[kind].of(resources);
  const chosen = kind === "mcp-tools" ? toolsIn(value) : [value].flat();
  if (offered && chosen.some((one) => !offered.some((offer) => offer.value === one)))
    return t(kind.startsWith("agent") ? "field.unusable_agent" : "mend.gone");
  if (kind !== "workflow" || !workflows) return "";
  const child = workflows.find(({ id }) => id === Number(text));
  return !child ? t("mend.gone") : child.enabled ? "" : t("mend.child_off");
}
