import { ElMessage } from "element-plus";
import { fetchRepetition, retryExecution, type WorkedNode } from "../api/runs/executions";
import { asked } from "../forms/confirm";
import { t } from "../state/language";
import { randomKey } from "../state/random";

// Of the runs whose repetition was asked for without an answer. The next attempt takes the same key, so that it doesn't
// start a second one.
const unanswered = new Map<string, string>();

const inWords = ({ name, failed }: WorkedNode) => (failed ? t("executions.repeat_failed", { name }) : name);

async function isWanted(uid: string): Promise<boolean> {
  const { worked, repeatedBy } = await fetchRepetition(uid);
  const before = repeatedBy && !unanswered.has(uid) ? `${t("executions.repeated_before")} ` : "";
  const isConfirmed = await asked({
    title: t("executions.repeat_title"),
    text: before + t(worked.length > 0 ? "executions.repeat_worked" : "executions.repeat_text"),
    warnings: worked.map(inWords),
    more: "executions.repeat_more",
    action: t("executions.repeat"),
    harmless: worked.length === 0,
  });
  if (!isConfirmed) return false;
  // A colleague may have repeated it while this question was open.
  return (await fetchRepetition(uid)).repeatedBy === repeatedBy || isWanted(uid);
}

// Whatever the run has done is done once more, so this asks first. Resolves to the uid of the new run, or to "" where none
// was started.
export async function runAgain(uid: string): Promise<string> {
  if (!(await isWanted(uid))) return "";
  const key = unanswered.get(uid) ?? randomKey();
  unanswered.set(uid, key);
  const started = await retryExecution(uid, key);
  unanswered.delete(uid);
  if (started) ElMessage.success(t("executions.retried"));
  else ElMessage.warning(t("executions.not_retried"));
  return started;
}
