import { ApiError, isRefusal } from "./call";

// Starts a run. It may have begun although its answer got lost, so nobody is told to simply try again.
export async function starting<Answer>(start: Promise<Answer>): Promise<Answer> {
  try {
    return await start;
  } catch (error) {
    if (!isRefusal(error, "unreachable")) throw error;
    throw new ApiError("unreachable", String(error), { key: "workflows.start_unclear", values: {} });
  }
}
