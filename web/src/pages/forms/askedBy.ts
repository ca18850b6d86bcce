import type { Asking } from "../../api/workspace/forms";
import { projectName } from "../../session/session";
import { t } from "../../state/language";

// A workflow's author chooses the title of what it asks, and all words of a form: this says whose they are.
export const askedBy = ({ workflowUser, project }: Asking): string =>
  t("form_tasks.asked_by", { user: workflowUser, project: projectName(project) });
