import { isRecord, parseJson } from "../../api/json";
import { liveStart, type Node, type Workflow } from "../document";
import { isApi } from "../nodeTypes";
import { partsOfCall } from "../samples";
import { chosenIn, listOf } from "../resources";
import { settingsOf } from "../settings";
import { asText, expressionsIn } from "../values/expression";
import { withoutExpressions } from "../values/json";

// The workflows that these nodes call, or that their agents may.
export const calledBy = (nodes: Node[]): number[] => {
  const called = nodes.flatMap((node) =>
    settingsOf(node).flatMap(({ key, kind }) =>
      listOf[kind] === "workflows" ? chosenIn(kind, node.parameters[key]).map(Number) : [],
    ),
  );
  return [...new Set(called)];
};

// What a workflow passes on to others. An API hands it on as it is: whoever looks for what a caller sends needs a "Body".

// An object without that part, or a part of an output.
function lacksBody(data: string): boolean {
  const text = withoutExpressions(data).trim();
  const [expression = ""] = expressionsIn(data);
  if (text === "0") return expression.split(".").length > 3;
  const call = parseJson(text);
  return isRecord(call) && Object.keys(call).length > 0 && !partsOfCall.some((part) => part in call);
}

// The workflow that this node calls without a "Body"; undefined for any other node.
export function calledWithoutBody(node: Node): number | undefined {
  const settings = settingsOf(node);
  const called = settings.find(({ kind }) => kind === "workflow");
  const data = settings.find(({ kind }) => kind === "data");
  if (!called || !data || !lacksBody(asText(node.parameters[data.key]))) return undefined;
  return Number(node.parameters[called.key]) || undefined;
}

export function readsBody(workflow: Workflow): boolean {
  const start = liveStart(workflow);
  if (!start || !isApi(start.template)) return false;
  const isOfBody = (expression: string) => {
    const [id, member, , part] = expression.split(".");
    return id === start.instId && member === "output" && part === "Body";
  };
  return workflow.apps.some((node) =>
    settingsOf(node).some(({ key }) => expressionsIn(asText(node.parameters[key])).some(isOfBody)),
  );
}
