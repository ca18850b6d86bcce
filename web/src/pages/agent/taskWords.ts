import type { RunStatus } from "../../api/agents/scheduledTasks";
import { ApiError, type PageText } from "../../api/call";
import { explain } from "../../api/explain";

// Why a run has failed, in the words of its conversation.
export const reasonOf = (error: string, text?: PageText): string =>
  text ? explain(new ApiError("error", error, text)) : error;

// The colours of a badge.
export const looks: Record<RunStatus, string> = { running: "doing", success: "done", failed: "error", skipped: "stop" };
