import type { Node, Runtime } from "./document";
import { formKey } from "./formNodes";
import { isRecord } from "./json";
import { findType } from "./nodeTypes";

const votesIn = (output: Record<string, unknown>) =>
  Array.isArray(output.operationList) ? output.operationList.filter(isRecord) : [];

const namesIn = (list: unknown) =>
  String(list ?? "")
    .split(",")
    .filter(Boolean);

export const asksByForm = ({ template }: Node): boolean => formKey(template) !== undefined;

// Whom a waiting node asks: those who have yet to answer. Before the first vote its output names them all.
export function peopleAsked(node: Node, { status, output }: Runtime): string[] {
  const latest = output?.at(-1);
  if (findType(node.template)?.remark !== "asks-people" || status !== "doing" || !isRecord(latest)) return [];
  if (asksByForm(node)) {
    const answers = Array.isArray(latest.submitList) ? latest.submitList.filter(isRecord) : [];
    return namesIn(latest.members).filter((name) => !answers.some(({ user }) => user === name));
  }
  const votes = votesIn(latest);
  if (votes.length > 0) return votes.filter((vote) => vote.status === 0).map(({ user }) => String(user));
  return isRecord(latest.approval) ? namesIn(latest.approval.users) : [];
}

// What they said to their answers.
export function commentsOf({ output }: Runtime): { user: string; comment: string }[] {
  const latest = output?.at(-1);
  const votes = isRecord(latest) ? votesIn(latest) : [];
  return votes.flatMap(({ user, comment }) => (comment ? { user: String(user), comment: String(comment) } : []));
}
