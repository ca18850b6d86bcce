import { session } from "../../session/session";
import { t } from "../../state/language";
import { liveStart, type Node, type Workflow } from "../document";
import { findType } from "../nodeTypes";

// Nodes that show one of the project's forms to people. Each names it by its uid, in a setting of the kind "form".

export const formKey = (template: string): string | undefined =>
  findType(template)?.settings?.find(({ kind }) => kind === "form")?.key;

export const formOf = (node: Node): string => String(node.parameters[formKey(node.template) ?? ""] ?? "");

// Whether people start a workflow that begins with this kind by sending a form.
export const beginsWithForm = (template: string): boolean =>
  Boolean(findType(template)?.starts && formKey(template) !== undefined);

// The node with which the workflow begins, if it shows this form.
export function startWith(workflow: Workflow, form: string): Node | undefined {
  const start = liveStart(workflow);
  return start && beginsWithForm(start.template) && formOf(start) === form ? start : undefined;
}

// Where people fill in the form that a workflow begins with.
export function formAddress(workflowId: number, node: Node): string {
  const query = new URLSearchParams({ uid: formOf(node), workflowId: String(workflowId), instId: node.instId });
  return new URL(`#/form?${query}`, location.href).href;
}

// Where the answers of the first person lie in the output of such a node, and who that is.
export const answerPath = ["submitList", "0", "submitData"];
export const senderPath = ["submitList", "0", "user"];

// Where people's texts find a word for an answer that is yes or no.
export const wordsPath = ["submitList", "0", "words"];

const wordsOf = (answers: object) =>
  Object.fromEntries(
    Object.entries(answers).flatMap(([key, answer]) =>
      typeof answer === "boolean" ? [[key, t(answer ? "answers.yes" : "answers.no")]] : [],
    ),
  );

// Its output when somebody has given these answers: whoever tests the workflow.
export const outputWith = (node: Node, submitData: object) => ({
  name: node.name,
  submitList: [{ user: session.me?.user, submitData, words: wordsOf(submitData) }],
});
