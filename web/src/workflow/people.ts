import { isRecord } from "../api/json";
import type { Node, Runtime } from "./document";
import { formKey } from "./forms/formNodes";
import { findType } from "./nodeTypes";

interface Vote {
  user: string;
  status: number; // 0 until it is given
  comment: string;
}

// The node that asks by mail writes the same keys with a capital.
function votesIn(output: Record<string, unknown>): Vote[] {
  const list = output.operationList ?? output.Operations;
  if (!Array.isArray(list)) return [];
  return list.filter(isRecord).map((vote) => ({
    user: String(vote.user ?? vote.User),
    status: Number(vote.status ?? vote.Status),
    comment: String(vote.comment ?? vote.Comment ?? ""),
  }));
}

const namesIn = (list: unknown) =>
  String(list ?? "")
    .split(",")
    .filter(Boolean);

export const asksByForm = ({ template }: Node): boolean => formKey(template) !== undefined;

// Whether those whom it asks need an account here.
export const asksAccounts = ({ template }: Node): boolean =>
  Boolean(findType(template)?.settings?.some(({ kind }) => kind === "people"));

// Whom a waiting node asks: those who have yet to answer. Before the first vote its output names them all.
export function peopleAsked(node: Node, { status, output }: Runtime): string[] {
  const latest = output?.at(-1);
  if (findType(node.template)?.remark !== "asks-people" || status !== "doing" || !isRecord(latest)) return [];
  if (asksByForm(node)) {
    const answers = Array.isArray(latest.submitList) ? latest.submitList.filter(isRecord) : [];
    return namesIn(latest.members).filter((name) => !answers.some(({ user }) => user === name));
  }
  const votes = votesIn(latest);
  if (votes.length > 0) return votes.filter((vote) => vote.status === 0).map(({ user }) => user);
  return isRecord(latest.approval) ? namesIn(latest.approval.users) : [];
}

// What they said to their answers.
export function commentsOf({ output }: Runtime): { user: string; comment: string }[] {
  const latest = output?.at(-1);
  return isRecord(latest) ? votesIn(latest).filter(({ comment }) => comment) : [];
}
