import { isRefusal } from "../../api/call";
import { fetchTask, listTasks, startByForm, type StartAddress, type TaskRow } from "../../api/workspace/forms";
import { session } from "../../session/session";
import { forget, recall, remember } from "../../state/stored";
import type { Answers } from "../../workflow/forms/answers";

// Forms that this person has sent lately, newest first.
const listSent = async (limit: number) => (await listTasks({ keyword: "", limit, offset: 0 }, "done")).list ?? [];

const isSame = (one: Answers, other: Answers) =>
  Object.keys(one).every((key) => JSON.stringify(one[key] ?? null) === JSON.stringify(other[key] ?? null));

interface Attempt {
  time: number;
  // What this person had sent last before it.
  before: Pick<TaskRow, "id" | "createAt"> | null;
}

// Whoever sends the same answers later than that, as in a daily form, means another run.
const retryTime = 60 * 60 * 1000;

// Starts a workflow by its form. When the answer to that is lost, the run may have begun all the same: the next attempt,
// perhaps after the page was loaded again, first looks for it among what was sent since.
export function startingOnce(start: StartAddress) {
  const name = `sending.${session.me!.user}.${start.workflowId}.${start.uid}`;

  function lostAttempt(): Attempt | undefined {
    const attempt: Attempt | null = JSON.parse(recall(name) ?? "null");
    return attempt && Date.now() - attempt.time < retryTime ? attempt : undefined;
  }

  async function findStarted(answers: Answers, { before }: Attempt): Promise<string | undefined> {
    for (const { id, url, createAt } of await listSent(20)) {
      if (id === before?.id || createAt < (before?.createAt ?? "")) return undefined;
      const place = new URLSearchParams(url.slice(url.indexOf("?")));
      const [executionUid, instId] = [place.get("executionUid")!, place.get("instId")!];
      if (instId !== start.instId) continue;
      const { submitData } = await fetchTask({ executionUid, instId, opId: id });
      if (isSame(answers, submitData ?? {})) return executionUid;
    }
  }

  return async function send(answers: Answers): Promise<string> {
    const lost = lostAttempt();
    let run = lost && (await findStarted(answers, lost));
    if (!run) {
      const before = lost ? lost.before : ((await listSent(1))[0] ?? null);
      remember(name, JSON.stringify({ time: Date.now(), before } satisfies Attempt));
      try {
        run = await startByForm(start, answers);
      } catch (error) {
        if (!isRefusal(error, "unreachable")) forget(name);
        throw error;
      }
    }
    forget(name);
    return run;
  };
}
