import { liveStart, type Node, type Workflow } from "../document";
import { findType } from "../nodeTypes";
import { settingsOf } from "../settings";
import { asText, expressionsIn } from "../values/expression";

// The nodes that take one entry, by its number, of the list with which each run starts. The others are lost, since no
// later run gets them again.
export function singleEntries(workflow: Workflow): Node[] {
  const start = liveStart(workflow);
  if (!start || !Array.isArray(findType(start.template)?.example)) return [];
  const isOfOne = (expression: string) => {
    const [id, part, , entry = ""] = expression.split(".");
    return id === start.instId && part === "output" && /^-?\d+$/.test(entry);
  };
  return workflow.apps.filter((node) =>
    settingsOf(node).some(({ key }) => expressionsIn(asText(node.parameters[key])).some(isOfOne)),
  );
}
