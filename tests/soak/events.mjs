// The events that a soak hands to the server, and what may become of them.
const kIds = /\b(standard|order|script|people|feed|list|topic|syslog|bot)-\d+\b/g;

// What docs/listeners.md and docs/operating.md allow when a process is killed: that an event near a kill is lost or comes
// twice, or how many each kill may take along. All else starts one run, and that one is done.
const allowances = { syslog: { lost: true }, list: { lostWithEachKill: 1 }, topic: { doubled: true } };

// `recovery` is the time in milliseconds after which all is well again, once a killed process has been started.
export function makeEvents(recovery) {
  const sent = new Map(); // by id: when, and whether the server has said that it has it
  const kills = [{ from: Date.now(), to: Date.now() }]; // the first start counts as one
  const troubles = [];
  let count = 0;
  const isNearKill = (time) => kills.some(({ from, to = Infinity }) => time > from - recovery && time < to + recovery);

  return {
    async killed(killAndStart) {
      const outage = { from: Date.now() };
      kills.push(outage);
      await killAndStart();
      outage.to = Date.now();
    },
    next: (kind) => `${kind}-${++count}`,
    note: (id, isAccepted = true) => sent.set(id, { at: Date.now(), isAccepted }),
    // What has gone wrong may only do so near a kill.
    trouble: (what) => troubles.push({ at: Date.now(), what }),
    get summary() {
      return `${count} events, ${kills.length - 1} kills, ${troubles.length} calls cut off or refused near them`;
    },

    oddTroubles() {
      const sinceKill = (time) => time - kills.findLast(({ from }) => from <= time).from;
      return troubles
        .filter(({ at }) => !isNearKill(at))
        .map(({ at, what }) => `${what}, ${Math.round(sinceKill(at) / 1000)} s after a kill`);
    },

    // `runs` have their workflow's `name`, `status`, `error` and `workflow_output`. Gives what is wrong.
    compare(runs) {
      const found = new Map();
      const wrong = [];
      for (const { uid, name, status, error, workflow_output: output } of runs) {
        // Whoever has called may have gone, or have waited in vain for a process that was killed.
        if (status !== "done" && name !== "standard") wrong.push(`${name} ${uid} is ${status}: ${error}`);
        for (const id of new Set(output.match(kIds))) found.set(id, (found.get(id) ?? 0) + 1);
      }
      const lost = {};
      for (const [id, { at, isAccepted }] of sent) {
        const kind = id.split("-")[0];
        const may = allowances[kind] ?? {};
        const times = found.get(id) ?? 0;
        if (times > 1 && !(may.doubled && isNearKill(at))) wrong.push(`${id} has ${times} runs`);
        if (times || !isAccepted || (may.lost && isNearKill(at))) continue;
        lost[kind] = (lost[kind] ?? 0) + 1;
        if (lost[kind] > (may.lostWithEachKill ?? 0) * kills.length) wrong.push(`${id} is lost`);
      }
      for (const id of found.keys()) if (!sent.has(id)) wrong.push(`${id} was never sent`);
      return wrong;
    },
  };
}
