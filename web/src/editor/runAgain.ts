import { ElMessage } from "element-plus";
import { retryExecution } from "../api/runs/executions";
import { t } from "../state/language";

// Resolves to the uid of the new run, or to "" where the workflow starts none beside an open one.
export async function runAgain(uid: string): Promise<string> {
  const started = await retryExecution(uid);
  if (started) ElMessage.success(t("executions.retried"));
  else ElMessage.warning(t("executions.not_retried"));
  return started;
}
