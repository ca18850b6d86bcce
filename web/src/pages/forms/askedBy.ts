import type { Asking } from "../../api/workspace/forms";
import { projectName } from "../../session/session";
import { labelled } from "../../state/formats";
import { t } from "../../state/language";

// People know a task by the form. Its node may have another name.
export const titleOf = ({ name, formName }: { name: string; formName?: string }): string =>
  formName && formName !== name ? labelled(name, formName) : name;

// A workflow's author chooses the title of what it asks, and all words of a form: this says whose they are.
export const askedBy = ({ workflowUser, project }: Asking): string =>
  t("form_tasks.asked_by", { user: workflowUser, project: projectName(project) });
