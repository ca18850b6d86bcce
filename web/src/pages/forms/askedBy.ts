import type { Asking } from "../../api/workspace/forms";
import { projectName } from "../../session/session";
import { labelled } from "../../state/formats";
import { t } from "../../state/language";

// People know a task by the form. Its node may have another name.
export const titleOf = ({ name, formName }: { name: string; formName?: string }): string =>
  formName && formName !== name ? labelled(name, formName) : name;

// A workflow's author chooses the title of what it asks, and all words of a form: this says whose they are.
export function askedBy({ workflowUser: user, workflowName: workflow, project: title }: Asking): string {
  const project = projectName(title);
  return workflow
    ? t("form_tasks.asked_by_workflow", { user, workflow, project })
    : t("form_tasks.asked_by", { user, project });
}
