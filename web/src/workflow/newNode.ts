import { blankCondition, type Node, type Parameters, type Workflow } from "./document";
import { sampleInstead } from "./firstScripts";
import { beginsWithForm, formKey } from "./forms/formNodes";
import { findType, isApi, nodeTypes, typeTitle, wayOf } from "./nodeTypes";
import { sampleCall } from "./samples";

// "Loop 2" when there is a "Loop".
export function freeName(wanted: string, taken: Set<string>): string {
  const stem = wanted.replace(/ \d+$/, "");
  let found = wanted;
  for (let number = 2; taken.has(found); ++number) found = `${stem} ${number}`;
  return found;
}

// Hands out ids and names that nothing in the workflow has, and none of them twice.
export function namerFor({ apps, stickyNotes = [] }: Workflow) {
  const ids = new Set([...apps.map((node) => node.instId), ...stickyNotes.map((note) => note.id)]);
  const names = new Set(apps.map((node) => node.name));

  function id(kind: string): string {
    let found: string;
    do found = `${kind.toLowerCase()}-${Math.random().toString(36).slice(2, 6)}`;
    while (ids.has(found));
    ids.add(found);
    return found;
  }

  function name(wanted: string): string {
    const found = freeName(wanted, names);
    names.add(found);
    return found;
  }

  return { id, name };
}

function initialParameters(template: string): Parameters {
  const settings = findType(template)?.settings ?? [];
  const parameters = Object.fromEntries(
    settings.map(({ key, kind, initial }) => [
      key,
      kind === "conditions" ? [{ ...blankCondition }] : structuredClone(initial),
    ]),
  );
  if (findType(template)?.custom) return parameters;
  if ("code" in parameters) parameters.code = sampleInstead(String(parameters.code), wayOf(template, parameters));
  if (!isApi(template)) return parameters;
  // An address that nobody else has, so that the workflow can be called at once.
  return {
    ...parameters,
    module: "flow",
    function: `call-${Math.random().toString(36).slice(2, 7)}`,
    debug_data: sampleCall(parameters.method),
  };
}

export function newNode(workflow: Workflow, template: string): Node {
  const namer = namerFor(workflow);
  return {
    instId: namer.id(template),
    name: namer.name(typeTitle(template)),
    desc: "",
    template,
    positions: [0, 0],
    connections: [],
    parameters: initialParameters(template),
    errorHandler: { operation: "", retryCount: 0, retryInterval: 0 },
    loopHandler: {
      loopType: "",
      maxIteration: 0,
      enableStopCond: false,
      stopCond: { index: 0, type: "", value1: "", operation: "", value2: "" },
    },
    isIgnore: false,
  };
}

// A workflow that begins with the form.
export function begunWithForm(workflow: Workflow, form: string): Workflow {
  const type = nodeTypes.find(({ key }) => beginsWithForm(key));
  if (!type) return workflow;
  const node = newNode(workflow, type.key);
  return { ...workflow, apps: [{ ...node, parameters: { ...node.parameters, [formKey(type.key)!]: form } }] };
}
