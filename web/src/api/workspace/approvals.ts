import { ApiError, call, read } from "../call";
import type { Page, Query } from "../page";
import type { Asking } from "../accounts/asking";

export const approved = 1;
export const rejected = -1;
export type Vote = typeof approved | typeof rejected;

// What one of those who were asked has answered.
export interface GivenVote {
  user: string;
  status: Vote;
  comment: string;
  updateAt: string;
}

// One vote of the signed-in person, and what it is about.
export interface ApprovalTask extends Asking {
  id: number;
  name: string;
  content: string;
  users: string; // separated by commas
  operation: number; // the vote: 0 until it is given
  comment: string;
  status: number; // of the approval as a whole: 0 until it is decided
  yesLabel: string;
  noLabel: string;
  expireAt: number; // in seconds; 0: it waits for as long as it takes
  createAt: string;
  votes?: GivenVote[]; // in their order
}

export const listApprovals = ({ keyword, limit, offset }: Query, status: string) =>
  read<Page<ApprovalTask>>("approval/list", { body: { keyword, limit, offset, status } });

export const fetchApproval = async (id: number) =>
  (await read<Page<ApprovalTask>>("approval/list", { body: { id } })).list?.[0];

// False when it was decided, or withdrawn, before this vote came. Perhaps by this very vote, whose answer was lost.
export async function voteOn(id: number, status: Vote, comment: string): Promise<boolean> {
  try {
    await call("approval/submit", { body: { ids: [id], status, comment } });
    return true;
  } catch (error) {
    if (!(error instanceof ApiError && error.text?.key === "approvals.too_late")) throw error;
    return (await fetchApproval(id))?.operation === status;
  }
}
