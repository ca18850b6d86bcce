import type { Column } from "../api/workspace/dataTables";
import { t } from "../state/language";
import type { Workflow } from "./document";
import type { Setting } from "./nodeTypes";
import { asText, expressionsIn } from "./values/expression";

// What settings refer to outside of the document. A list that isn't known is left out, and references to it are not
// reported as faults.
export interface Resources {
  credentials?: Credential[];
  workflows?: { id: number; name: string; enabled: boolean }[];
  // Those that this one calls, also by others.
  called?: Map<number, Workflow>;
  forms?: { uid: string; name: string }[];
  snippets?: { id: number; filename: string; filepath: string; language: string }[];
  knowledge?: { id: number; name: string }[];
  agents?: { uid: string; name: string; allTools: string[]; isDefault: boolean }[];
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

type ThingList = Exclude<keyof Resources, "projectVariables" | "workflowVariables" | "called">;

// The list to which settings of these kinds refer.
export const listOf: Record<string, ThingList> = {
  agent: "agents",
  agents: "agents",
  credential: "credentials",
  "data-table": "dataTables",
  form: "forms",
  knowledge: "knowledge",
  knowledges: "knowledge",
  "mcp-tools": "mcpTools",
  skills: "skills",
  snippet: "snippets",
  snippets: "snippets",
  workflow: "workflows",
  workflows: "workflows",
};

// What a setting can mean. `id` is what stands in it.
export interface Thing {
  id: string | number;
  name: string;
  // Tells things of one name apart.
  of: string;
}

const byUid = (all?: { uid: string; name: string }[]) => all?.map(({ uid, name }) => ({ id: uid, name, of: "" }));
const byId = (all?: { id: number; name: string }[]) => all?.map(({ id, name }) => ({ id, name, of: "" }));

export const thingsIn: Record<ThingList, (known: Resources) => Thing[] | undefined> = {
  agents: ({ agents }) => byUid(agents),
  credentials: ({ credentials }) => credentials?.map(({ id, name, template }) => ({ id, name, of: template })),
  dataTables: ({ dataTables }) => byUid(dataTables),
  forms: ({ forms }) => byUid(forms),
  knowledge: ({ knowledge }) => byId(knowledge),
  mcpTools: ({ mcpTools }) => mcpTools?.map(({ id, name, workflow }) => ({ id, name, of: workflow.name })),
  skills: ({ skills }) => skills?.map(({ dir, name }) => ({ id: dir, name, of: "" })),
  snippets: ({ snippets }) =>
    snippets?.map(({ filepath, filename, language }) => ({ id: filepath, name: filename, of: language })),
  workflows: ({ workflows }) => byId(workflows),
};

// In these lists, `id` is a number, which means something else in another project.
const numbered = ["credentials", "knowledge", "mcpTools", "workflows"];
export const isNumbered = (kind: string) => numbered.includes(listOf[kind]);

// To what a setting of such a kind refers. An expression refers to nothing that is known before a run.
export function chosenIn(kind: string, value: unknown): Thing["id"][] {
  if (expressionsIn(asText(value)).length > 0) return [];
  if (kind === "mcp-tools") return toolsIn(value);
  const all = [value].flat().map(asText).filter(Boolean);
  return isNumbered(kind) ? all.map(Number).filter((id) => id > 0) : all;
}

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
  const { credentials, workflows } = resources;
  const text = asText(value);
  if (!text || expressionsIn(text).length > 0) return "";
  if (kind === "variable" && declared(resources)?.includes(text) === false)
    return t("field.variable_gone", { name: text });
  if (kind === "credential") {
    // A node that doesn't begin with the project's default never takes it.
    const lacksDefault = Number(text) <= 0 && initial !== projectDefault;
    return credentials && (lacksDefault || !findCredential(credentials, choices, Number(text))) ? t("mend.gone") : "";
  }
  const things = kind in listOf && thingsIn[listOf[kind]](resources);
  if (!things) return "";
  const chosen = chosenIn(kind, value);
  if (chosen.some((id) => !things.some((thing) => thing.id === id)))
    return t(kind.startsWith("agent") ? "field.unusable_agent" : "mend.gone");
  const isOff = kind === "workflow" && workflows!.some(({ id, enabled }) => chosen.includes(id) && !enabled);
  return isOff ? t("mend.child_off") : "";
}
