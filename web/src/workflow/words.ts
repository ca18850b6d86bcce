import type { StatusCount } from "../api/runs/figures";
import { formatNumber, labelled } from "../state/formats";
import { t, wordFor } from "../state/language";
import { findNode, type Node, type Workflow } from "./document";
import type { FormField } from "./forms/formData";
import { answerPath, formOf, senderPath, wordsPath } from "./forms/formNodes";
import { isInLoop } from "./graph";
import { findType, type Setting } from "./nodeTypes";
import type { Forms } from "./samples";

// What people decide has words of its own for "true" and "false".
export function outletName(outlet: string, { template }: Node): string {
  if (!outlet) return t("canvas.next");
  const own = `people_${outlet}`;
  const word = findType(template)?.group === "people" ? wordFor("canvas.outlet", own) : own;
  return word === own ? wordFor("canvas.outlet", outlet) : word;
}

// Cloud functions have languages with a version, "Nodejs18.15".
const cloudNames: Record<string, string> = { Nodejs: "Node.js", Php: "PHP" };

// The same word can mean something else in another setting.
export function choiceName({ key, cloudChoices, ownWords }: Setting, choice: string): string {
  if (ownWords) return choice;
  if (key === "builtin_tools") return wordFor("agent_cards.tool", choice);
  if (cloudChoices?.includes(choice))
    return t("canvas.in_cloud", { name: choice.replace(/^\D+/, (word) => `${cloudNames[word] ?? word} `) });
  const word = choice.replace(/\W/g, "_");
  const own = `${key}_${word}`;
  const text = wordFor("canvas.choice", own);
  if (text !== own) return text;
  const shared = wordFor("canvas.choice", word);
  return shared === word ? choice : shared;
}

// A run that a program has marked as paused or resumed goes on all the same.
export const statusName = (status: string): string =>
  wordFor("run.status", ["pause", "resume"].includes(status) ? "doing" : status);

// "Pass 3, 17–90". Of very many, the latest.
export function passesInWords(passes: number[]): string {
  const ranges: [number, number][] = [];
  for (const pass of passes) {
    const last = ranges.at(-1);
    if (last?.[1] === pass - 1) last[1] = pass;
    else ranges.push([pass, pass]);
  }
  const latest = ranges.slice(-50);
  const words = latest.map((range) => [...new Set(range)].map((pass) => formatNumber(pass)).join("–"));
  const isAll = latest.length === ranges.length && passes.length < 1000;
  return `${t("run.pass")} ${[...(isAll ? [] : ["…"]), ...words].join(", ")}`;
}

// "Failed: 3"
export const countOf = ({ status, count }: StatusCount): string => labelled(statusName(status), formatNumber(count));

// Of a node in a loop, also which of its passes is read.
function sourceName(workflow: Workflow, node: Node, pass: string): string {
  if (!isInLoop(workflow, node.instId)) return node.name;
  if (pass === "-1") return t("value.latest_pass", { name: node.name });
  return /^\d+$/.test(pass) ? t("value.numbered_pass", { name: node.name, number: Number(pass) + 1 }) : node.name;
}

// What a node has given, by an expression's path below it.
const partsOf = (path: string[]) => path.slice(path[0]?.toLowerCase() === "output" ? 2 : 0);
const isAnswer = (parts: string[]) =>
  [answerPath, wordsPath].some((path) => parts.length > path.length && path.every((part, at) => part === parts[at]));
const isSender = (node: Node | undefined, parts: string[]) =>
  Boolean(node && formOf(node)) && parts.join(".") === senderPath.join(".");

// The field of a form whose answer the expression reads, where the form is known.
export function questionOf(workflow: Workflow, expression: string, forms?: Forms): FormField | undefined {
  const [id, ...path] = expression.trim().split(".");
  const parts = partsOf(path);
  const node = isAnswer(parts) && findNode(workflow, id);
  if (!node) return undefined;
  return forms?.get(formOf(node))?.fields.find(({ __vModel__: key }) => key === parts[answerPath.length]);
}

// "Receive › name" for "sync-api-x1.output.0.Body.name". An answer of a form is called by its question, where the form is
// known.
export function describeExpression(workflow: Workflow, expression: string, forms?: Forms): string {
  const [id, ...path] = expression.trim().split(".");
  if (id === "var") return path.slice(1).join(".");
  if (id === "execution_uid()") return t("value.run_id");
  const node = findNode(workflow, id);
  if (node && path[0] === "error") return `${node.name} › ${t("value.error")}`;
  if (path.at(-1) === "#") path[path.length - 1] = t("value.count");
  const parts = partsOf(path);
  const own = parts.slice(isAnswer(parts) ? answerPath.length : 0);
  const question = questionOf(workflow, expression, forms);
  if (question) own[0] = question.__config__.label;
  const rest = isSender(node, parts) ? t("value.form_sender") : own.join(" › ");
  if (!node) return id.includes("(") ? expression.trim() : t("canvas.gone", { name: rest || id });
  const source = parts.length < path.length ? sourceName(workflow, node, path[1] ?? "") : node.name;
  return rest ? `${source} › ${rest}` : source;
}

// Only the last part of the path, where there is little room.
export const nameExpression = (workflow: Workflow, expression: string, forms?: Forms): string =>
  describeExpression(workflow, expression, forms).split(" › ").at(-1)!;
