import { asked } from "../../forms/confirm";
import { t } from "../../state/language";

// Before something goes live that people whom nobody knows get.
export const mayOpen = async (openings: string[], action = t("workflows.open_on")): Promise<boolean> =>
  openings.length === 0 ||
  asked({
    title: t("workflows.open_title"),
    text: t("workflows.open_text"),
    warnings: openings,
    action,
  });
