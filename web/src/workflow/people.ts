import type { Node, Runtime } from "./document";
import { isRecord } from "./json";
import { findType } from "./nodeTypes";

const votesIn = (output: Record<string, unknown>) =>
  Array.isArray(output.operationList) ? output.operationList.filter(isRecord) : [];

// Whom a waiting node asks: those who have yet to vote. Before the first vote its output names them all.
export function peopleAsked({ template }: Node, { status, output }: Runtime): string[] {
  const latest = output?.at(-1);
  if (findType(template)?.remark !== "asks-people" || status !== "doing" || !isRecord(latest)) return [];
  const votes = votesIn(latest);
  if (votes.length > 0) return votes.filter((vote) => vote.status === 0).map(({ user }) => String(user));
  const users = isRecord(latest.approval) ? String(latest.approval.users ?? "") : "";
  return users.split(",").filter(Boolean);
}

// What they said to their answers.
export function commentsOf({ output }: Runtime): { user: string; comment: string }[] {
  const latest = output?.at(-1);
  const votes = isRecord(latest) ? votesIn(latest) : [];
  return votes.flatMap(({ user, comment }) => (comment ? { user: String(user), comment: String(comment) } : []));
}
