import { listCredentials } from "../api/accounts/credentials";
import { listProjectVariables, listWorkflowVariables } from "../api/accounts/variables";
import { listAgents, listAgentsFor, listSkills } from "../api/agents/agents";
import { listKnowledge } from "../api/ai/knowledge";
import { fetchAll } from "../api/page";
import { listCustomTemplates } from "../api/workflows/customNodes";
import { fetchWorkflowCalls } from "../api/workflows/relations";
import { listMcpServers } from "../api/workflows/triggers";
import { fetchWorkflow, listWorkflows } from "../api/workflows/workflows";
import { listDataTables } from "../api/workspace/dataTables";
import { listForms } from "../api/workspace/forms";
import { listSnippets } from "../api/workspace/snippets";
import { calledBy } from "../workflow/checks/calls";
import { findProblems, scopeOf } from "../workflow/checks/problems";
import { farToolsOf, findOpenings } from "../workflow/checks/strangers";
import { typeOf } from "../workflow/customTypes";
import { newWorkflow, type Workflow } from "../workflow/document";
import { customTypes, isBuiltIn } from "../workflow/nodeTypes";
import { listOf, type Resources } from "../workflow/resources";
import { settingsOf } from "../workflow/settings";
import { fetchFormsOf } from "./state/useForms";

// What the check of a workflow needs from the server.

export type List = keyof Resources;

// Also shows what the project's custom nodes are called and what settings they have, and those that the workflow uses,
// though new nodes can't be of their kind.
export async function loadCustomTypes(workflow?: Pick<Workflow, "apps">) {
  const used = (workflow?.apps ?? []).map(({ template }) => template).filter((kind) => !isBuiltIn(kind));
  customTypes.value = (await listCustomTemplates([...new Set(used)])).map(typeOf);
}

// One that can't be fetched is marked as such.
async function fetchCalled(workflow: Workflow): Promise<Map<number, Workflow>> {
  const called = new Map<number, Workflow>();
  const asked = new Set<number>();
  async function fetchFrom({ apps }: Workflow): Promise<void> {
    const ids = calledBy(apps).filter((id) => !asked.has(id));
    ids.forEach((id) => asked.add(id));
    const found = await Promise.all(ids.map((id) => fetchWorkflow(id).catch(() => undefined)));
    found.forEach((each, at) => each && called.set(ids[at], each));
    await Promise.all(found.map((each) => each && fetchFrom(each)));
  }
  await fetchFrom(workflow);
  return called;
}

export const fetchList: { [Name in List]-?: (workflowId: number, workflow?: Workflow) => Promise<Resources[Name]> } = {
  credentials: () => fetchAll(listCredentials([])),
  forms: () => fetchAll(listForms),
  dataTables: () => fetchAll(listDataTables),
  knowledge: () => fetchAll(listKnowledge),
  snippets: () => fetchAll(listSnippets("")),
  workflows: () => fetchAll(listWorkflows),
  called: (_, workflow = newWorkflow("")) => fetchCalled(workflow),
  agents: (workflowId) => (workflowId ? listAgentsFor(workflowId) : listAgents()),
  skills: listSkills,
  mcpTools: async () =>
    (await listMcpServers()).flatMap(({ workflowId, name, mcpTools }) =>
      mcpTools.map((tool) => ({ ...tool, workflow: { id: workflowId, name } })),
    ),
  workflowVariables: async (workflowId) => (workflowId ? listWorkflowVariables(workflowId) : []),
  projectVariables: () => fetchAll(listProjectVariables),
};

export const variableLists: List[] = ["workflowVariables", "projectVariables"];

// The lists from which this workflow's nodes choose. The others aren't worth a request.
export function chosenLists(workflow: Workflow): List[] {
  const chosen = workflow.apps.flatMap(settingsOf).flatMap(({ kind }) => listOf[kind] ?? []);
  // The workflows that it calls have agents of their own.
  const ofCalled: List[] = calledBy(workflow.apps).length > 0 ? ["called", "agents"] : [];
  return [...new Set<List>([...chosen, ...ofCalled])];
}

// Lines of text, each with the name of its node.
export const inLines = ({ apps }: Workflow, found: Map<string, string[]>): string[] =>
  apps.flatMap(({ instId, name }) => (found.has(instId) ? `${name}: ${found.get(instId)!.join(" ")}` : []));

// The workflows that are on and call this one, also by others.
async function fetchCallers(workflowId: number): Promise<Workflow[]> {
  const { nodes, edges } = await fetchWorkflowCalls();
  const live = new Set(nodes.flatMap((node) => (node.enabled ? node.workflowId : [])));
  const found = new Set([workflowId]);
  // Grows while it is read.
  for (const id of found) edges.forEach(({ source, target }) => target === id && live.has(source) && found.add(source));
  found.delete(workflowId);
  const callers = await Promise.all([...found].map((id) => fetchWorkflow(id).catch(() => [])));
  return callers.flat();
}

// What strangers get once this document is live, by itself or by workflows that call it, and don't get by the one
// `before`. One line for each node. Callers that can't be fetched are left out.
export async function findNewOpenings(
  workflow: Workflow,
  workflowId: number,
  resources: Resources,
  before = newWorkflow(""),
): Promise<string[]> {
  const known = farToolsOf(before, resources);
  const hasMore = farToolsOf(workflow, resources).some((tools) => !known.includes(tools));
  const callers = workflowId && hasMore ? await fetchCallers(workflowId).catch(() => []) : [];
  const openingsBy = (document: Workflow) => {
    const called = new Map([...(resources.called ?? []), ...callers.map((each) => [each.workflowId, each] as const)]);
    called.set(workflowId, document);
    const byCallers = callers.flatMap((caller) =>
      inLines(caller, findOpenings(caller, { ...resources, called })).map((line) => `${caller.name} › ${line}`),
    );
    return [...inLines(document, findOpenings(document, resources)), ...byCallers];
  };
  // What only has another name now isn't new.
  const names = new Map(workflow.apps.map(({ instId, name }) => [instId, name]));
  const renamed = before.apps.map((node) => ({ ...node, name: names.get(node.instId) ?? node.name }));
  const old = openingsBy({ ...before, apps: renamed });
  return openingsBy(workflow).filter((line) => !old.includes(line));
}

// The faults of a document that isn't on the canvas, and what it newly gives to strangers. A list that can't be fetched
// is left out.
export async function checkStored(workflow: Workflow, workflowId: number, before?: Workflow) {
  await loadCustomTypes(workflow);
  const resources: Resources = {};
  const load = async (list: List) => Object.assign(resources, { [list]: await fetchList[list](workflowId, workflow) });
  const forms = fetchFormsOf(workflow);
  await Promise.allSettled([...chosenLists(workflow), ...variableLists].map(load));
  return {
    faults: inLines(workflow, findProblems(workflow, scopeOf(workflow, resources, workflowId, await forms))),
    openings: await findNewOpenings(workflow, workflowId, resources, before),
  };
}
