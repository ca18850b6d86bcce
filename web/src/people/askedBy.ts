import type { Asking } from "../api/accounts/asking";
import { projectName } from "../session/session";
import { formatTime } from "../state/formats";
import { t } from "../state/language";
import { withDisabledOwner } from "./disabledOwner";

function begun({ begunBy, begunWith: start, begunAt }: NonNullable<Asking["run"]>): string {
  const time = formatTime(begunAt);
  if (begunBy) return t("form_tasks.begun", { time });
  return start ? t("form_tasks.begun_with", { start, time }) : t("form_tasks.begun_by_run", { time });
}

// For whom somebody answers: whoever has begun the run, and else the author of its workflow. That author has chosen all other
// words of the question, and they may be the same in several runs.
export function askedBy({ workflowUser, workflowName: workflow, project: title, disabledOwner, run }: Asking): string {
  const user = run?.begunBy || workflowUser;
  const project = title ? projectName(title) : "";
  const [inTest, usual] = project
    ? ["form_tasks.asked_by", "form_tasks.asked_by_workflow"]
    : ["approvals.asked_in_test", "approvals.asked_by"];
  const text = t(workflow ? usual : inTest, { user, workflow, project });
  return withDisabledOwner(run ? `${text} ${begun(run)}` : text, title?.disabledOwner ?? disabledOwner);
}
