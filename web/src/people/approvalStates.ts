import { approved, rejected, type ApprovalTask } from "../api/workspace/approvals";
import { t } from "../state/language";

const timedOut = -99;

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
