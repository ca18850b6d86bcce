import { fetchList, loadCustomTypes } from "../../editor/check";
import type { Node, Workflow } from "../../workflow/document";
import { pathsTo, toolsIn } from "../../workflow/resources";
import { settingsOf } from "../../workflow/settings";

// Workflows refer to credentials, knowledge bases, tools and each other by numbers, which mean something else in another
// project. So a file also names them, and the names find what is the same there.

const lists = {
  credential: "credentials",
  knowledge: "knowledge",
  knowledges: "knowledge",
  "mcp-tools": "mcpTools",
  workflow: "workflows",
  workflows: "workflows",
} as const;
type List = (typeof lists)[keyof typeof lists];

interface Thing {
  id: number;
  name: string;
  of: string; // a credential's kind, or the workflow of a tool
}
export interface Reference extends Thing {
  list: List;
}

const fetchThings: Record<List, () => Promise<Thing[]>> = {
  credentials: async () =>
    ((await fetchList.credentials(0)) ?? []).map(({ id, name, template }) => ({ id, name, of: template })),
  knowledge: async () => ((await fetchList.knowledge(0)) ?? []).map(({ id, name }) => ({ id, name, of: "" })),
  mcpTools: async () =>
    ((await fetchList.mcpTools(0)) ?? []).map(({ id, name, workflow }) => ({ id, name, of: workflow.name })),
  workflows: async () => ((await fetchList.workflows(0)) ?? []).map(({ id, name }) => ({ id, name, of: "" })),
};

interface Use {
  list: List;
  key: string;
  kind: string;
  ids: number[];
}

// Which settings of the node hold such numbers. An expression holds none.
function usesIn(node: Node): Use[] {
  return settingsOf(node).flatMap(({ key, kind }) => {
    if (!(kind in lists)) return [];
    const value = node.parameters[key];
    const ids =
      kind === "mcp-tools"
        ? toolsIn(value)
        : [value]
            .flat()
            .map(Number)
            .filter((id) => id > 0);
    return ids.length > 0 ? [{ list: lists[kind as keyof typeof lists], key, kind, ids }] : [];
  });
}

async function thingsFor({ apps }: Workflow): Promise<Map<List, Thing[]>> {
  await loadCustomTypes({ apps });
  const needed = new Set(apps.flatMap(usesIn).map(({ list }) => list));
  return new Map(await Promise.all([...needed].map(async (list) => [list, await fetchThings[list]()] as const)));
}

export async function referencesOf(workflow: Workflow): Promise<Reference[]> {
  const things = await thingsFor(workflow);
  const used = workflow.apps.flatMap(usesIn);
  return [...things].flatMap(([list, all]) => {
    const ids = new Set(used.filter((use) => use.list === list).flatMap((use) => use.ids));
    return all.filter(({ id }) => ids.has(id)).map((thing) => ({ list, ...thing }));
  });
}

// The workflow with the numbers of the open project, and the names of what this doesn't have: nothing is chosen there.
export async function withOwnReferences<T extends Workflow>(workflow: T, references: Reference[]) {
  const things = await thingsFor(workflow);
  const missing = new Set<string>();

  function find(list: List, id: number): number[] {
    const named = references.find((one) => one.list === list && one.id === id);
    const same = things.get(list)!.filter(({ name, of }) => name === named?.name && of === named.of);
    if (named && same.length === 0) missing.add(named.name);
    return same.some((thing) => thing.id === id) ? [id] : same.slice(0, 1).map((thing) => thing.id);
  }

  const mcpTools = things.has("mcpTools") ? await fetchList.mcpTools(0) : [];
  const apps = workflow.apps.map((node) => {
    const parameters = { ...node.parameters };
    for (const { list, key, kind, ids } of usesIn(node)) {
      const own = ids.flatMap((id) => find(list, id));
      const former = parameters[key];
      if (kind === "mcp-tools") parameters[key] = pathsTo(own, { mcpTools });
      else if (Array.isArray(former)) parameters[key] = own;
      else parameters[key] = own.length === 0 ? "" : typeof former === "string" ? String(own[0]) : own[0];
    }
    return { ...node, parameters };
  });
  return { workflow: { ...workflow, apps }, missing: [...missing] };
}
