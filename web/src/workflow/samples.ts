import { isRecord, parseJson, prettyJson } from "../api/json";
import { changeNode, findNode, liveStart, type Node, type Workflow } from "./document";
import { exampleAnswers, type Answers } from "./forms/answers";
import type { FormData } from "./forms/formData";
import { formOf, outputWith } from "./forms/formNodes";
import { findType, type Setting } from "./nodeTypes";
import type { Outputs } from "./values/expression";
import { takenApart } from "./values/json";

// Sample data, which replaces a caller's data in a test.

// What the server hands on of a call, so that a first test has something to work with.
export const sampleCall = (method: unknown): string =>
  prettyJson(method === "GET" ? { URL: { RawQuery: "name=Ada" } } : { Body: { name: "Ada" } });

export const partsOfCall = ["URL", "Body", "RemoteAddr"];

// A member of an API's sample that no real call brings. With it, a test passes where every caller would fail.
export function strayMember(sample: string): string | undefined {
  const call = parseJson(sample);
  return isRecord(call) ? Object.keys(call).find((key) => !partsOfCall.includes(key)) : undefined;
}

// The setting in which a node keeps its sample, if it has one.
export const findSample = (node: Node): Setting | undefined =>
  findType(node.template)?.settings?.find(({ kind }) => kind === "sample");
export const sampleKey = (node: Node): string | undefined => findSample(node)?.key;

export const sampleOf = (node: Node): string => String(node.parameters[sampleKey(node) ?? ""] ?? "");

export const withSample = (workflow: Workflow, id: string, text: string): Workflow =>
  changeNode(workflow, id, (node) => ({ parameters: { ...node.parameters, [sampleKey(node)!]: text } }));

// An agent calls one tool. The start decides by its sample which one, and the tool hands its own sample on.

export const toolsOf = (workflow: Workflow, start: Node): Node[] =>
  (start.connections ?? [])
    .flatMap((id) => findNode(workflow, id) ?? [])
    .filter((node) => node.template === findType(start.template)?.tool);

const member = (value: unknown, key: string): Record<string, unknown> =>
  isRecord(value) && isRecord(value[key]) ? value[key] : {};

const paramsOf = (node: Node) => member(parseJson(sampleOf(node)), "params");

export function testedTool(workflow: Workflow, start: Node): Node | undefined {
  const tools = toolsOf(workflow, start);
  return tools.find((tool) => tool.parameters.name === paramsOf(start).name) ?? tools[0];
}

const examples: Record<string, unknown> = { number: 1, integer: 1, boolean: true, array: [], object: {} };

// The arguments that the tool declares now, with the values that somebody has given them before.
export function sampleArguments(tool: Node): object {
  const declared = member(parseJson(String(tool.parameters.input_schema)), "properties");
  const given = member(paramsOf(tool), "arguments");
  return Object.fromEntries(
    Object.keys(declared).map((name) => [
      name,
      given[name] ?? examples[String(member(declared, name).type)] ?? "hello",
    ]),
  );
}

const callOf = (tool: Node, given = sampleArguments(tool)) => ({
  jsonrpc: "2.0",
  id: 1,
  method: "tools/call",
  params: { name: String(tool.parameters.name).trim(), arguments: given },
});

export function withToolCall(workflow: Workflow, start: Node, tool: Node, given?: object): Workflow {
  const call = prettyJson(callOf(tool, given));
  return withSample(withSample(workflow, start.instId, call), tool.instId, call);
}

// The forms that the workflow's nodes show, by uid, as far as they are known.
export type Forms = Map<string, FormData>;

// What is answered in a test, by the fields that the form has now.
export function sampleAnswers(start: Node, form: FormData): Answers {
  const given = parseJson(sampleOf(start));
  const answers = Object.entries(exampleAnswers(form));
  return Object.fromEntries(
    answers.map(([key, example]) => [key, isRecord(given) && key in given ? given[key] : example]),
  );
}

export const withAnswers = (workflow: Workflow, start: Node, answers: Answers): Workflow =>
  withSample(workflow, start.instId, prettyJson(answers));

// The document for a test: a tool or a form may have changed since its sample was written.
export function readyForTest(workflow: Workflow, forms: Forms): Workflow {
  const start = liveStart(workflow);
  const form = start && forms.get(formOf(start));
  if (form) return withAnswers(workflow, start, sampleAnswers(start, form));
  const tool = start && testedTool(workflow, start);
  return tool ? withToolCall(workflow, start, tool) : workflow;
}

// What starts with a sample give as long as nobody has called them. Where a kind has an example, its sample is only what
// is sent, such as a platform's own message.
export function sampleOutputs(workflow: Workflow, forms: Forms): Outputs {
  const outputs: Outputs = new Map();
  const start = liveStart(workflow);
  if (!start) return outputs;
  const form = forms.get(formOf(start));
  if (form) return outputs.set(start.instId, [outputWith(start, sampleAnswers(start, form))]);
  const tool = testedTool(workflow, start);
  for (const each of toolsOf(workflow, start)) outputs.set(each.instId, [callOf(each)]);
  if (tool) outputs.set(start.instId, [callOf(tool)]);
  else if (sampleOf(start).trim() && !findType(start.template)?.example)
    outputs.set(start.instId, [takenApart(sampleOf(start))]);
  return outputs;
}
