import type { RunStatus } from "../../api/agents/scheduledTasks";
import { languageTag } from "../../state/language";

// Tasks keep the server's clock, and so do the pages about them: a browser elsewhere converts nothing.
export const onServersClock = (time: string): string =>
  time &&
  new Date(time.slice(0, 19).replace(" ", "T")).toLocaleString(languageTag(), {
    dateStyle: "medium",
    timeStyle: "short",
  });

// The colours of a badge.
export const looks: Record<RunStatus, string> = { running: "doing", success: "done", failed: "error", skipped: "stop" };
