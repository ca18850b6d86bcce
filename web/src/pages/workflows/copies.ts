import { createWorkflowVariable, listWorkflowVariables, type WorkflowVariable } from "../../api/accounts/variables";
import { InputError } from "../../api/explain";
import { prettyJson } from "../../api/json";
import { fetchAll } from "../../api/page";
import { listApis } from "../../api/workflows/triggers";
import { createWorkflow, deleteWorkflows, fetchWorkflow } from "../../api/workflows/workflows";
import { saveText } from "../../forms/saveAs";
import { session } from "../../session/session";
import { labelled } from "../../state/formats";
import { t } from "../../state/language";
import { randomKey } from "../../state/random";
import type { Node, Workflow } from "../../workflow/document";
import { counts, findType, inWords, isApi } from "../../workflow/nodeTypes";
import { referencesOf, type Reference } from "./references";

// A complete workflow for export or duplication: its document, and the variables that it declares.
export interface Copy extends Workflow {
  variables?: WorkflowVariable[];
  references?: Reference[]; // of one that comes from a file
}

const withParameters = (node: Node, entries: [string, string][]): Node => ({
  ...node,
  parameters: { ...node.parameters, ...Object.fromEntries(entries) },
});

const secretsOf = (node: Node) => findType(node.template)?.settings?.filter(({ kind }) => kind === "password") ?? [];

export async function fetchCopy(id: number): Promise<Copy> {
  const [workflow, declared] = await Promise.all([fetchWorkflow(id), listWorkflowVariables(id)]);
  const variables = declared.map(({ variableKey, variableType, variableValue }) => ({
    variableKey,
    variableType,
    variableValue,
  }));
  return { ...workflow, variables };
}

// A file gets passed around, so the tokens and passwords that guard the workflow stay out of it.
export async function download(copy: Copy) {
  const references = await referencesOf(copy);
  const apps = copy.apps.map((node) =>
    withParameters(
      node,
      secretsOf(node).map(({ key }) => [key, ""]),
    ),
  );
  // By the digest, somebody could try out guesses of them.
  const shared = { ...copy, currentDigest: undefined, workflowId: 0, project: "", user: "", apps, references };
  saveText(prettyJson(shared), `${copy.name}.json`);
}

export function readCopy(text: string): Copy {
  try {
    const copy = JSON.parse(text);
    if (copy.apps.every((node: Node) => typeof node.template === "string")) return copy;
  } catch {
    // Whatever it is, the answer is the same.
  }
  throw new InputError(t("workflows.no_workflow_file"));
}

// A copy that came without its secrets gets new ones, so that it isn't left unprotected.
export function withNewSecrets(copy: Copy): Copy {
  const apps = copy.apps.map((given) => {
    const node = withParameters(given, []);
    const missing = secretsOf(node).filter((setting) => counts(setting, node) && !node.parameters[setting.key]);
    return withParameters(
      node,
      missing.map(({ key }) => [key, randomKey()]),
    );
  });
  return { ...copy, apps };
}

// No two workflows of a project have the same address: "hello" becomes "hello_2".
async function withFreeAddress(node: Node): Promise<Node> {
  if (!isApi(node.template)) return node;
  const { module = "", function: name = "" } = node.parameters as Record<string, string>;
  const taken = new Set((await fetchAll((page) => listApis(page, { module, status: "" }))).map((api) => api.function));
  let free = name;
  for (let number = 2; taken.has(free); ++number) free = `${name}_${number}`;
  return withParameters(node, [["function", free]]);
}

// What the callers of an imported workflow need: its address and its secrets, where they aren't those of the file.
export const newAccess = (read: Node[], stored: Node[]): string[] =>
  stored.flatMap((node, at) => {
    const isNew = (key: string) => node.parameters[key] !== read[at].parameters[key];
    const address = `${node.parameters.module}/${node.parameters.function}`;
    return [
      ...(isApi(node.template) && isNew("function") ? [labelled(t("api.address"), address)] : []),
      ...secretsOf(node).flatMap(({ key, title }) => (isNew(key) ? [inWords(title)] : [])),
    ];
  });

// Stores it as a new workflow of the open project, switched off.
export async function addCopy({
  variables,
  ...workflow
}: Omit<Copy, "references">): Promise<{ id: number; apps: Node[] }> {
  const apps = await Promise.all(workflow.apps.map(withFreeAddress));
  const { id } = await createWorkflow({ ...workflow, apps, workflowId: 0, enabled: false, project: session.project });
  try {
    for (const { variableKey, variableType, variableValue } of variables ?? [])
      await createWorkflowVariable(id, variableKey, variableType, variableValue);
  } catch (error) {
    await deleteWorkflows([id]);
    throw error;
  }
  return { id, apps };
}
