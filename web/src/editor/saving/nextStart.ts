import { fetchNextStart } from "../../api/workflows/workflows";
import { formatTime } from "../../state/formats";
import { t } from "../../state/language";

// When a workflow with a schedule starts next, by the clock that counts. "" for any other workflow.
export async function nextStartInWords(id: number): Promise<string> {
  const next = await fetchNextStart(id);
  if (!next) return "";
  // Without its zone, the time is what the server's clock will show.
  const [server, here] = [next.slice(0, 19), next].map((time) => formatTime(time));
  return server === here ? t("workflows.starts_at", { server }) : t("workflows.starts_at_both", { server, here });
}
