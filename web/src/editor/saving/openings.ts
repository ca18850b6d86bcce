import { asked } from "../../forms/confirm";
import { t } from "../../state/language";

// Before a workflow goes live that gives something to people whom nobody knows.
export const mayOpen = async (openings: string[]): Promise<boolean> =>
  openings.length === 0 ||
  asked({
    title: t("workflows.open_title"),
    text: t("workflows.open_text"),
    warnings: openings,
    action: t("workflows.open_on"),
  });
