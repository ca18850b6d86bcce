import { t } from "../state/language";
import { findNode, type Workflow } from "../workflow/document";

// A text of the catalogues, or the word itself where they have none: what comes from descriptions may be new to them.
export function wordFor(section: string, key: string): string {
  const text = t(`${section}_${key}`);
  return text === `${section}_${key}` ? key : text;
}

export const outletName = (outlet: string): string => (outlet ? wordFor("canvas.outlet", outlet) : t("canvas.next"));

export const statusName = (status: string): string => wordFor("run.status", status);

// "Receive › name" for "sync-api-x1.output.0.Body.name".
export function describeExpression(workflow: Workflow, expression: string): string {
  const [id, ...path] = expression.trim().split(".");
  if (id === "var") return path.slice(1).join(".");
  const node = findNode(workflow, id);
  const rest = path.slice(path[0]?.toLowerCase() === "output" ? 2 : 0).join(" › ");
  if (!node) return id.includes("(") ? expression.trim() : t("canvas.gone", { name: rest || id });
  return rest ? `${node.name} › ${rest}` : node.name;
}

// Only the last part of the path, where there is little room.
export const nameExpression = (workflow: Workflow, expression: string): string =>
  describeExpression(workflow, expression).split(" › ").at(-1)!;

export function duration(milliseconds: number): string {
  if (milliseconds < 1000) return `${milliseconds} ms`;
  const seconds = milliseconds / 1000;
  return seconds < 60 ? `${seconds.toFixed(1)} s` : `${Math.floor(seconds / 60)} min ${Math.round(seconds % 60)} s`;
}

// Nodes keep their failure as a record, and some put a record of their own into it.
export function errorText(error: string): string {
  try {
    const record = JSON.parse(error);
    if (typeof record?.Error === "string") return errorText(record.Error);
    if (typeof record?.content === "string") return [record.name, record.content].filter(Boolean).join(": ");
  } catch {
    // Plain words.
  }
  // A script runs from a file with a long name that nobody chose.
  return error.replace(/(\/[^\s"'/]+)*\/\d+#[^\s"'/:()]+(\.\w+)/g, "script$2").trim();
}
