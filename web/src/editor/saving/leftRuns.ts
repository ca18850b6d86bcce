import { ref } from "vue";
import { countOpenExecutions, stopExecutionsOf } from "../../api/runs/executions";
import { asked, type Question } from "../../forms/confirm";
import { t } from "../../state/language";

// Switches a workflow off or deletes it, by "work". Neither ends its runs, so the question before it offers to stop them.
// Switching off is asked about only then. True when it was done.
export async function retire(id: number, question: Question | null, work: () => Promise<unknown>): Promise<boolean> {
  const count = await countOpenExecutions(id);
  const isChosen = ref(false);
  if (question || count > 0) {
    const plain = { title: t("workflows.off_title"), text: t("workflows.off_text"), action: t("workflows.turn_off") };
    const choice = count > 0 ? { label: t("workflows.stop_runs", { count }), isChosen } : undefined;
    if (!(await asked({ ...(question ?? plain), choice }))) return false;
  }
  if ((await work()) === false) return false;
  if (isChosen.value) await stopExecutionsOf(id);
  return true;
}
