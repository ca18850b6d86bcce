import type { Condition, Node, Parameters } from "./document";
import { isSample, sampleInstead } from "./firstScripts";
import { counts, findType, isApi, wayOf, type Setting } from "./nodeTypes";
import { sampleCall } from "./samples";

// How the settings of a node depend on each other, beyond what their descriptions can say.

type Configured = Pick<Node, "template" | "parameters">;

const hasFewer = (list: unknown, min: number) => !list || (Array.isArray(list) && list.length < min);
const sendsNoBody = (parameters: Parameters) => parameters.method === "GET" || parameters.method === "HEAD";

// Whether the setting has no effect, given the others.
function isIdle({ key, kind, choices }: Setting, { template, parameters }: Configured): boolean {
  const way = wayOf(template, parameters);
  // Their names mean something else there.
  if (findType(template)?.custom) return false;
  if (kind === "sample") return true;
  if (key === "relation" && choices?.includes("and")) return hasFewer(parameters.condition_list, 2);
  if (key === "body") return sendsNoBody(parameters) && !parameters.body;
  if (key === "params") return way.startsWith("go");
  if (key === "type" && choices?.includes("cmd"))
    return hasFewer(parameters.params, 1) || !["python3", "javascript", "nodejs", "php"].includes(way);
  return false;
}

// Those that a form shows. The sample belongs to the test and is changed there.
export const settingsOf = (node: Configured): Setting[] =>
  (findType(node.template)?.settings ?? []).filter((setting) => counts(setting, node) && !isIdle(setting, node));

// What the node asks before it goes on.
export const conditionsOf = (node: Configured): Condition[] =>
  settingsOf(node).flatMap(({ key, kind }) =>
    kind === "conditions" ? ((node.parameters[key] ?? []) as Condition[]) : [],
  );

// Whether only the engine "standard" takes the node, as it is set.
export const needsStandard = (node: Configured): boolean =>
  findType(node.template)?.fast === false ||
  settingsOf(node).some(({ key, fast }) => fast === false && String(node.parameters[key]) === "true");

// The parameters with one changed. Untouched defaults follow: the code its language, a sample its method.
export function withSetting({ template, parameters: before }: Configured, key: string, value: unknown): Parameters {
  const after = { ...before, [key]: value };
  if (findType(template)?.custom) return after;
  const code = String(before.code ?? "");
  if (key === "language" && isSample(code)) after.code = sampleInstead(code, wayOf(template, after));
  if (key === "method" && isApi(template) && before.debug_data === sampleCall(before.method))
    after.debug_data = sampleCall(value);
  if (key === "method" && (before.body === "{}" || before.body === "")) after.body = sendsNoBody(after) ? "" : "{}";
  return after;
}
