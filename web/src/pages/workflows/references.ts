import { ApiError } from "../../api/call";
import { InputError } from "../../api/explain";
import { fetchList, loadCustomTypes } from "../../editor/check";
import { t } from "../../state/language";
import type { Node, Workflow } from "../../workflow/document";
import { allTypes, inWords, isBuiltIn, typeTitle } from "../../workflow/nodeTypes";
import { chosenIn, isNumbered, listOf, missingVariable, pathsTo, thingsIn } from "../../workflow/resources";
import type { Resources, Thing } from "../../workflow/resources";
import { settingsOf } from "../../workflow/settings";
import { asText, expressionsIn } from "../../workflow/values/expression";

// Workflows refer to credentials, forms, custom nodes and each other by what only one project knows. So a file also names
// them, and the names find what is the same elsewhere.

const customNodes = "customNodes";
export interface Reference extends Thing {
  list: (typeof listOf)[string] | typeof customNodes;
}

// What stands in a setting for something that the project lacks. No server gives this number to anything, so the check
// marks the node, and its runs fail. Without a number, the node would take the project's default.
const nothing = Number.MAX_SAFE_INTEGER;

const isCustom = ({ template }: Node) => !isBuiltIn(template);
const referringIn = (node: Node) => settingsOf(node).filter(({ kind }) => kind in listOf);

async function fetchResources({ apps }: Workflow): Promise<Resources> {
  const used = apps.flatMap((node) =>
    referringIn(node).filter(({ key, kind }) => chosenIn(kind, node.parameters[key]).length > 0),
  );
  const lists = [...new Set(used.map(({ kind }) => listOf[kind]))];
  return Object.fromEntries(await Promise.all(lists.map(async (list) => [list, await fetchList[list](0)])));
}

export async function referencesOf(workflow: Workflow): Promise<Reference[]> {
  await loadCustomTypes(workflow);
  const resources = await fetchResources(workflow);
  const found = workflow.apps.flatMap((node): Reference[] => [
    ...(isCustom(node)
      ? [{ list: customNodes, id: node.template, name: typeTitle(node.template), of: "" } as const]
      : []),
    ...referringIn(node).flatMap(({ key, kind }) => {
      const list = listOf[kind];
      const chosen = chosenIn(kind, node.parameters[key]);
      const things = thingsIn[list](resources) ?? [];
      return things.filter(({ id }) => chosen.includes(id)).map((thing) => ({ list, ...thing }));
    }),
  ]);
  return [...new Map(found.map((one) => [`${one.list} ${one.id}`, one])).values()];
}

// The nodes with the project's own custom kinds. No workflow can be stored with one of which the server has never heard.
async function withOwnKinds(apps: Node[], references: Reference[], missing: Set<string>): Promise<Node[]> {
  await loadCustomTypes({ apps });
  const unknown = new Set<string>();
  const found = apps.map((node) => {
    const type = allTypes().find(({ key }) => key === node.template);
    if (type && !type.off) return node;
    const named = references.find(({ list, id }) => list === customNodes && id === node.template)?.name;
    const name = named ?? (type ? inWords(type.title) : node.name);
    const own = allTypes().find((other) => other.custom && !other.withdrawn && inWords(other.title) === named);
    if (own) return { ...node, template: own.key };
    (type ? missing : unknown).add(name);
    return node;
  });
  if (unknown.size > 0) {
    const names = [...unknown].join(", ");
    throw new InputError(t("workflows.needs_nodes", { names, page: t("custom_app_menu") }));
  }
  return found;
}

// The workflow as it refers to the same things of the open project, and the names of those that this lacks. A file of an
// older version names nothing: then it says where something is missing.
export async function withOwnReferences<T extends Workflow>(workflow: T, references: Reference[]) {
  const missing = new Set<string>();
  const apps = await withOwnKinds(workflow.apps, references, missing);
  const resources = await fetchResources({ ...workflow, apps });

  const withOwn = (node: Node): Node => {
    const parameters = { ...node.parameters };
    for (const { key, kind, title } of referringIn(node)) {
      const list = listOf[kind];
      const things = thingsIn[list](resources) ?? [];
      const own = chosenIn(kind, parameters[key]).map((id) => {
        const named = references.find((one) => one.list === list && one.id === id);
        const same = things.filter(({ name, of }) => name === named?.name && of === named.of);
        const suiting = isNumbered(kind) ? same : [...things.filter((thing) => thing.id === id), ...same];
        if (suiting.length === 0) missing.add(named?.name ?? `${node.name} › ${inWords(title)}`);
        return (suiting.find((thing) => thing.id === id) ?? suiting[0])?.id ?? (isNumbered(kind) ? nothing : id);
      });
      if (own.length === 0) continue;
      const former = parameters[key];
      if (kind === "mcp-tools") parameters[key] = pathsTo(own, resources);
      else if (Array.isArray(former)) parameters[key] = own;
      else parameters[key] = typeof former === "string" ? String(own[0]) : own[0];
    }
    return { ...node, parameters };
  };

  const found = { ...workflow, apps: apps.map(withOwn) };
  const expressions = expressionsIn(asText(found.apps.map(({ parameters }) => parameters)));
  if (expressions.some((expression) => expression.startsWith("var.env."))) {
    const projectVariables = await fetchList.projectVariables(0);
    for (const expression of expressions) {
      const name = missingVariable(expression, { projectVariables });
      if (name) missing.add(name);
    }
  }
  return { workflow: found, missing: [...missing] };
}

// Whether a copy can't be stored, since its first node needs a bot or a form that isn't there.
export const lacksStart = (error: unknown) =>
  error instanceof ApiError && ["forms.no_form", "mend.incomplete"].includes(error.text?.key ?? "");
