import type { Condition, Node, Workflow } from "./document";
import { findType } from "./nodeTypes";
import { asText, expressionsIn } from "./values/expression";

// Where an output tells how a service or a called workflow has answered.
const members: Record<string, string> = { "http-status": "code", "child-status": "childStatus" };

// Those that people compare with an error status take only that one for an answer.
function asksFor(status: string, asked: string, { operation }: Condition): boolean {
  return !/equal$/.test(operation) || !(Number(asked) >= 400) || asked.trim() === status;
}

function conditionsOf({ parameters, loopHandler }: Node): Condition[] {
  const own = Array.isArray(parameters.condition_list) ? (parameters.condition_list as Condition[]) : [];
  return loopHandler?.enableStopCond ? [...own, loopHandler.stopCond] : own;
}

// The error statuses that a node took for answers in a run, each with its passes, without those that the workflow itself
// asks for by a condition.
export function unexpectedStatuses(workflow: Workflow, { instId, template, runtime }: Node): [string, number[]][] {
  const member = members[findType(template)?.remark ?? ""];
  const reads = (value: unknown) =>
    expressionsIn(asText(value)).some((expression) => {
      const [id, output, , name] = expression.split(".");
      return id === instId && output === "output" && name === member;
    });
  const isAskedFor = (status: string) =>
    workflow.apps.some(
      (node) =>
        reads(node.parameters.expr) ||
        conditionsOf(node).some(
          (condition) =>
            (reads(condition.value1) && asksFor(status, asText(condition.value2), condition)) ||
            (reads(condition.value2) && asksFor(status, asText(condition.value1), condition)),
        ),
    );
  return Object.entries(runtime?.errorStatuses ?? {}).filter(([status]) => !isAskedFor(status));
}
