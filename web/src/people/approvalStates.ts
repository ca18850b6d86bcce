import { ref } from "vue";
import { approved, rejected, type ApprovalTask, type Vote } from "../api/workspace/approvals";
import { t } from "../state/language";

const timedOut = -99;

// How often this window has noticed that this person's open tasks are others than before: an answer was sent, perhaps in a
// notice above a page that shows what is open, or the bell counts more. Whatever shows them asks again then.
export const tasksChanged = ref(0);

// The words that the workflow's author has chosen for an answer, or the usual ones.
export const wordOf = ({ yesLabel, noLabel }: ApprovalTask, vote: Vote): string =>
  vote === approved ? yesLabel || t("approvals.approve") : noLabel || t("approvals.reject");

export const haveSameWords = (one: ApprovalTask, other: ApprovalTask): boolean =>
  ([approved, rejected] as const).every((vote) => wordOf(one, vote) === wordOf(other, vote));

// How far a question has come, in words and with the look of a badge.
export function stateOf({ operation, status }: ApprovalTask): { text: string; look: string } {
  if (status === approved) return { text: t("approvals.approved"), look: "done" };
  if (status === rejected) return { text: t("approvals.rejected"), look: "error" };
  if (status === timedOut) return { text: t("approvals.late"), look: "stop" };
  if (status !== 0) return { text: t("approvals.withdrawn"), look: "stop" };
  return operation === 0
    ? { text: t("approvals.waits_for_you"), look: "brand" }
    : { text: t("approvals.waits_for_others"), look: "" };
}
