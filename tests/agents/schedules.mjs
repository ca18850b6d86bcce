// Scheduled tasks over the HTTP API, for the tests of agents and clusters.
import { until } from "../api/trials.mjs";

export const path = "/v1/agent/scheduled-tasks";

// The time in so many seconds, as the server on this machine reads it.
export function clock(seconds) {
  const time = new Date(Date.now() + seconds * 1000);
  return new Date(time - time.getTimezoneOffset() * 60_000).toISOString().slice(0, 19).replace("T", " ");
}

// `person()` gives who makes the tasks.
export function scheduler(person) {
  const get = (task) => person().get(`${path}/${task.uid}`);
  const runsOf = async (task) => (await person().get(`${path}/${task.uid}/runs`)).list;
  return {
    get,
    runsOf,
    async make(more) {
      const [{ uid }] = (await person().get("/v1/agent/list")).list;
      const task = {
        name: "Report",
        agentUid: uid,
        taskPrompt: "Count the orders.",
        scheduleType: "daily",
        dayTime: "08:00",
      };
      return person().post(path, { ...task, ...more });
    },
    async change(task, more) {
      return person().send("PUT", `${path}/${task.uid}`, { ...(await get(task)), ...more });
    },
    // Resolves to the newest run once it has ended.
    async ended(task) {
      let run;
      await until(async () => ((run = (await runsOf(task))[0]), run && run.status !== "running"));
      return run;
    },
  };
}
