import { session } from "../../session/session";
import { formatNumber } from "../../state/formats";
import { t } from "../../state/language";
import { connectionsOf, nodesBefore } from "../connections";
import { columnProblem, isBlankRow, isOfRows, missingId } from "../dataTables";
import { begins, liveStart, type Condition, type Node, type Workflow } from "../document";
import { neverGives } from "../examples";
import type { FormField } from "../forms/formData";
import { isInLoop, TooIntricate } from "../graph";
import {
  customTypes,
  findType,
  inWords,
  joinsBranches,
  takesValues,
  titleOfKind,
  typeTitle,
  type Setting,
} from "../nodeTypes";
import { choiceProblem, findCredential, projectDefault, variableProblem, type Resources } from "../resources";
import type { Forms } from "../samples";
import { needsStandard, settingsOf } from "../settings";
import { decimal, namelessParameter, parameterProblem } from "../values/commandParameters";
import { asText, expressionsIn, sourceOf } from "../values/expression";
import { isJson } from "../values/json";
import { scheduleProblem, withoutWords } from "../values/schedule";
import { readTable, tables } from "../values/tables";
import { questionOf } from "../words";
import { calledWithoutBody, readsBody } from "./calls";
import {
  answersCustomers,
  hasOwnChat,
  repeatedAnswers,
  repliesToNobody,
  unheardAgents,
  unseenAnswers,
} from "./chatAnswers";
import { asksWhetherGiven, emptyAnswerProblem } from "./emptyAnswers";
import { deadEndsAfterFailures, meetingsInLoops } from "./flow";
import { closedJoins, earlyMeetings, endedBranches } from "./joins";
import { endsWithoutLoop } from "./loopEnds";
import { overtakenWork, unaskedEnds } from "./loopExits";
import { decidedRaces } from "./races";
import { singleEntries } from "./singleEntries";
import { thousandsProblem } from "./thousands";

export type Problems = Map<string, string[]>;

function isEmpty({ kind }: Setting, value: unknown): boolean {
  if (kind in tables) return readTable(tables[kind], asText(value))?.length === 0;
  if (typeof value === "string") return !value.trim();
  if (isOfRows(kind) && Array.isArray(value)) return value.every(isBlankRow);
  // A condition that compares nothing.
  if (Array.isArray(value)) return value.every((part) => !asText(part?.value1 ?? part).trim());
  return value === undefined || value === null || (value === 0 && kind !== "number" && kind !== "integer");
}

// A text with an expression is known only at run time.
const isFixed = (text: string) => expressionsIn(text).length === 0;
const isNoNumber = (text: string) => isFixed(text) && !decimal.test(text);

function conditionsProblem(conditions: Condition[]): string {
  const at = conditions.findIndex(
    ({ type, value1, value2 }) => type === "Number" && [value1, value2].map(asText).some(isNoNumber),
  );
  return at < 0 ? "" : t("field.compares_numbers", { number: at + 1 });
}

// What is wrong with a non-empty value, by the kind of its setting.
function misfit({ kind, max = Infinity, words }: Setting, value: unknown): string {
  const text = asText(value);
  if (!text.trim()) return "";
  if (Number(text) > max) return t("field.too_large", { max: formatNumber(max) });
  if (kind === "number") return isNoNumber(text) || Number(text) < 0 ? t("field.no_number") : "";
  if (kind === "integer") return isNoNumber(text) ? t("field.no_integer") : "";
  if (kind === "url") return /^(https?:\/\/|\{\{)/i.test(text) ? "" : t("field.no_address");
  if (kind === "path") return /[/?#\s]/.test(text.trim()) ? t("field.no_path") : "";
  if (kind === "addresses") return /^[\da-f.:;]+$/i.test(text.trim()) ? "" : t("field.no_addresses");
  if (kind === "schedule") return scheduleProblem(words ? withoutWords(text) : text);
  if (kind === "conditions" && Array.isArray(value)) return conditionsProblem(value);
  if (kind === "command-parameters") return parameterProblem(value);
  if (kind === "chart") return isJson(text) ? "" : t("field.no_chart");
  return kind in tables && !isJson(text) ? t("test.no_json") : "";
}

// In words: a part of the setting isn't filled in yet.
function unfinished(kind: string, value: unknown): string {
  if (kind === "command-parameters") return namelessParameter(value);
  const conditions: Condition[] = kind === "conditions" && Array.isArray(value) ? value : [];
  const at = conditions.findIndex(({ type, value2 }) => type === "Number" && !asText(value2).trim());
  return at < 0 ? "" : t("field.needs_number", { number: at + 1 });
}

export interface Fault {
  // Something has yet to be filled in; without a text, the whole setting.
  missing: boolean;
  text: string;
}

// What a setting may refer to.
export interface Scope extends Resources {
  nodeIds: Set<string>;
  // The question of a form whose answer an expression reads.
  questionOf: (expression: string) => FormField | undefined;
  // Whether a node before this one asks whether there is such an answer.
  isAskedBefore: (node: Node, expression: string) => boolean;
  // With which runs begin.
  start?: Node;
}

export const scopeOf = (workflow: Workflow, resources: Resources, ownId = 0, forms?: Forms): Scope => ({
  ...resources,
  // A workflow that calls itself counts as enabled: it is whenever the call happens.
  workflows: resources.workflows?.map((each) => (each.id === ownId ? { ...each, enabled: true } : each)),
  nodeIds: new Set(workflow.apps.map((node) => node.instId)),
  questionOf: (expression) => questionOf(workflow, expression, forms),
  isAskedBefore: ({ instId }, expression) =>
    nodesBefore(workflow, instId).some((node) => node.instId !== instId && asksWhetherGiven(node, expression)),
  start: liveStart(workflow),
});

const valueOf = ({ parameters }: Node, { key, kind, initial }: Setting) =>
  kind === "credential" ? (parameters[key] ?? initial) : parameters[key];

// In words: a node or a variable whose value the setting uses is gone, or the workflow begins with another start by now.
export function sourceProblem(node: Node, setting: Setting, scope: Scope): string {
  if (!takesValues(node.template) || setting.kind === "source") return "";
  const value = valueOf(node, setting);
  const expressions = expressionsIn(asText(value));
  const { start, nodeIds } = scope;
  if (expressions.map(sourceOf).some((id) => id && !nodeIds.has(id))) return t("field.source_gone");
  if (start && expressions.some((each) => sourceOf(each) === start.instId && neverGives(start, each)))
    return t("field.start_lacks", { node: start.name });
  return variableProblem(value, scope);
}

// A node that answers nobody writes as the project's default bot, unless another one is chosen.
const lacksBot = (node: Node, { kind, choices = [] }: Setting, value: unknown, { credentials }: Scope) =>
  kind === "credential" &&
  !asText(value) &&
  hasOwnChat(node) &&
  credentials &&
  !findCredential(credentials, choices, projectDefault);

// In words: the workflow that this one calls looks for what it gets elsewhere.
function callProblem(node: Node, { kind }: Setting, { workflows, called }: Scope): string {
  const id = kind === "data" ? calledWithoutBody(node) : undefined;
  const document = called?.get(id ?? 0);
  const child = document && readsBody(document) && workflows?.find((each) => each.id === id);
  return child ? t("field.no_body", { name: child.name, body: '{"Body": …}' }) : "";
}

// What keeps a setting from working, in words that stand beside its field.
export function settingFault(node: Node, setting: Setting, scope: Scope): Fault | undefined {
  const value = valueOf(node, setting);
  const choice = choiceProblem(setting, value, scope);
  // Without a default in the project, a node that keeps to the default has no credential.
  const lacksCredential = choice && setting.kind === "credential" && Number(value) <= 0;
  const isMissing =
    setting.required && isEmpty(setting, value) && !asText(node.parameters[setting.instead ?? ""]).trim();
  if (lacksCredential || isMissing || lacksBot(node, setting, value, scope)) return { missing: true, text: "" };
  const rest = unfinished(setting.kind, value) || missingId(setting.kind, value);
  if (rest) return { missing: true, text: rest };
  const text =
    sourceProblem(node, setting, scope) ||
    choice ||
    columnProblem(node, setting, value, scope) ||
    misfit(setting, value) ||
    callProblem(node, setting, scope) ||
    emptyAnswerProblem(node, setting, value, (expression) => {
      const question = scope.questionOf(expression);
      return question && !scope.isAskedBefore(node, expression) ? question : undefined;
    }) ||
    thousandsProblem(node, setting, value, scope);
  return text ? { missing: false, text } : undefined;
}

const runsInCloud = (node: Node) =>
  findType(node.template)?.cloud ||
  settingsOf(node).some(({ key, cloudChoices }) => cloudChoices?.includes(asText(node.parameters[key])));

// Where a run does something else than the drawing shows.
function findFlowProblems(workflow: Workflow): (node: Node) => string[] {
  const inLoops = meetingsInLoops(workflow);
  const early = earlyMeetings(workflow);
  const closed = closedJoins(workflow);
  const ended = endedBranches(workflow);
  const unlooped = endsWithoutLoop(workflow);
  const deadEnds = deadEndsAfterFailures(workflow);
  const joining = titleOfKind(({ key }) => joinsBranches(key));
  const choice = t("canvas.choice_all");
  const ends = unaskedEnds(workflow);
  const overtaken = overtakenWork(workflow);
  const races = decidedRaces(workflow);
  const call = titleOfKind(({ settings }) => settings?.some(({ kind }) => kind === "workflow"));
  return ({ instId, template }) => {
    const join = ended.get(instId);
    const next = ends.get(instId);
    // In a list within a branch, the next thing is nearer than the join.
    const isOfList = next && !(join && isInLoop(workflow, join.instId, next.next.instId));
    const end = isOfList ? next : undefined;
    const meeting = overtaken.has(instId) ? undefined : inLoops.get(instId);
    const found: [string, Node | undefined][] = [
      [meeting?.multiplies ? "canvas.multiplies_loop" : "canvas.meets_in_loop", meeting?.node],
      [end?.isDuplicate ? "canvas.duplicate_ends_loop" : "canvas.ends_loop", end?.next],
      ["canvas.closes_join", isOfList ? undefined : join],
      [joinsBranches(template) ? "canvas.joins_first" : "canvas.meets_early", early.get(instId)],
      ["canvas.joins_one_way", closed.get(instId)],
      ["canvas.runs_once", deadEnds.get(instId)],
    ];
    const texts = found.flatMap(([text, node]) =>
      node ? t(text, { node: node.name, join: joining, choice, call }) : [],
    );
    const decided = races.get(instId);
    if (decided) texts.push(t("canvas.wins_at_once", { node: decided.late.name, race: decided.race.name }));
    if (overtaken.has(instId)) texts.push(t("canvas.overtakes", { call, choice: t("canvas.choice_async") }));
    return unlooped.has(instId) ? [...texts, t("canvas.no_loop")] : texts;
  };
}

function flowProblems(workflow: Workflow): (node: Node) => string[] {
  try {
    return findFlowProblems(workflow);
  } catch (error) {
    if (!(error instanceof TooIntricate)) throw error;
    const first = liveStart(workflow) ?? workflow.apps[0];
    return ({ instId }) => (instId === first.instId ? [t("canvas.too_intricate")] : []);
  }
}

// What is wrong with the kind of a node or with its place in the workflow.
export function placeProblems(workflow: Workflow): (node: Node) => string[] {
  const live = liveStart(workflow);
  const reached = new Set(workflow.apps.flatMap(connectionsOf).map(({ to }) => to));
  const ofFlow = flowProblems(workflow);
  const repeated = repeatedAnswers(workflow);
  const unheard = unheardAgents(workflow);
  const unseen = unseenAnswers(workflow);
  const toNobody = repliesToNobody(workflow);
  const single = singleEntries(workflow);
  return (node) => {
    const type = findType(node.template);
    if (!type) return customTypes.value ? [t("canvas.unknown_kind", { kind: node.template })] : [];
    const problems = [];
    if (type.off) problems.push(t("canvas.kind_off", { kind: inWords(type.title) }));
    if (runsInCloud(node) && !session.me?.cloudFunctions) problems.push(t("mend.no_cloud"));
    if (workflow.engine === "fast" && needsStandard(node)) problems.push(t("canvas.not_fast"));
    if (live && type.starts && node.instId !== live.instId)
      problems.push(t("canvas.second_start", { node: live.name }));
    if (!begins(node.template) && !reached.has(node.instId)) problems.push(t("canvas.unreached"));
    problems.push(...ofFlow(node));
    const agent = repeated.get(node.instId);
    if (agent) problems.push(t("canvas.answers_twice", { node: agent.name }));
    if (unheard.includes(node)) problems.push(t("canvas.answers_nobody", { node: typeTitle(answersCustomers) }));
    if (unseen.includes(node)) problems.push(t("canvas.answer_unseen"));
    if (toNobody.includes(node)) problems.push(t("canvas.replies_to_nobody", { node: live!.name }));
    if (single.includes(node))
      problems.push(`${t("canvas.takes_one")} ${t("canvas.see_example", { example: t("examples.feed_chat") })}`);
    if (type.tool && !node.connections?.length) problems.push(t("field.no_tool", { node: typeTitle(type.tool) }));
    return problems;
  };
}

// What the server would refuse or what can't work, by node, in words.
export function findProblems(workflow: Workflow, scope: Scope): Problems {
  const problems: Problems = new Map();
  const ofPlace = placeProblems(workflow);
  for (const node of workflow.apps) {
    const texts = (node.isIgnore ? [] : settingsOf(node)).flatMap((setting) => {
      const fault = settingFault(node, setting, scope);
      const words = { setting: inWords(setting.title), problem: fault?.text ?? "" };
      return fault ? t(fault.text ? "field.wrong" : "canvas.missing", words) : [];
    });
    texts.push(...ofPlace(node));
    if (texts.length > 0) problems.set(node.instId, texts);
  }
  return problems;
}
