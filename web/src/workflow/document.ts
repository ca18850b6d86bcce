import type { Condition, Node, Workflow } from "../api/workflows/document";
import { findType } from "./nodeTypes";

// The document as the server has it. The functions below are what everybody asks of it.
export type * from "../api/workflows/document";

export const newWorkflow = (name: string): Workflow => ({
  uid: "",
  workflowId: 0,
  name,
  desc: "",
  engine: "standard",
  enabled: false,
  agentEnabled: false,
  storeInDb: true,
  status: "",
  mode: "",
  project: "",
  apps: [],
});

export const findNode = (workflow: Workflow, id: string): Node | undefined =>
  workflow.apps.find((node) => node.instId === id);

export const isStart = (node: Node): boolean => Boolean(findType(node.template)?.starts);

// The node with which runs begin: of several starts the last one, as src/workflows/document/live_start.h has it.
export const liveStart = (workflow: Workflow): Node | undefined => workflow.apps.filter(isStart).at(-1);

// Whether a branch begins with this kind, so that no connection leads to it.
export const begins = (template: string): boolean =>
  Boolean(findType(template)?.starts || findType(template)?.catchesErrors);

export function changeNode(workflow: Workflow, id: string, change: (node: Node) => Partial<Node>): Workflow {
  return {
    ...workflow,
    apps: workflow.apps.map((node) => (node.instId === id ? { ...node, ...change(node) } : node)),
  };
}

export const blankCondition: Condition = { type: "String", value1: "", operation: "equal", value2: "" };
