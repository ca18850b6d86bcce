import type { RunStatus } from "../../api/agents/scheduledTasks";
import { ApiError, type PageText } from "../../api/call";
import { explain } from "../../api/explain";
import { languageTag } from "../../state/language";

// Tasks keep the server's clock, and so do the pages about them: a browser elsewhere converts nothing.
export const onServersClock = (time: string): string =>
  time &&
  new Date(time.slice(0, 19).replace(" ", "T")).toLocaleString(languageTag(), {
    dateStyle: "medium",
    timeStyle: "short",
  });

// Why a run has failed, in the words of its conversation.
export const reasonOf = (error: string, text?: PageText): string =>
  text ? explain(new ApiError("error", error, text)) : error;

// The colours of a badge.
export const looks: Record<RunStatus, string> = { running: "doing", success: "done", failed: "error", skipped: "stop" };
