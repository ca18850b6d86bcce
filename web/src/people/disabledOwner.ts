import { t } from "../state/language";

// Adds whose project asks when that account is disabled: others may still start its workflows.
export const withDisabledOwner = (text: string, user?: string): string =>
  user ? `${text} ${t("projects.disabled_owner", { user })}` : text;
