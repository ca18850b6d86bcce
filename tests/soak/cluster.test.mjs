// An hour with a cluster of three processes, of which one at a time is killed: see soak.mjs.
import { after, before, test } from "node:test";
import { startCluster } from "../support/cluster.mjs";
import { startOutside } from "./outside.mjs";
import { isLong, soak, timeout } from "./soak.mjs";

const leaseSeconds = isLong ? 15 : 5;
let outside, cluster;
before(async () => {
  outside = await startOutside();
  const settings = Object.fromEntries(outside.settings.split("\n").map((line) => line.split(" = ")));
  cluster = await startCluster({ roles: ["both", "both", "worker"], relays: false, leaseSeconds, settings });
});
after(async () => {
  await cluster?.stop();
  outside?.stop();
});

// As a proxy does, it takes those that work in turn.
let turn = 0;
const anyProcess = {
  get url() {
    const working = cluster.processes.filter(({ process }) => process.exitCode === null && process.signalCode === null);
    return working[++turn % working.length].url;
  },
  get password() {
    return cluster.processes[0].password;
  },
};

test("a cluster serves everybody, whichever of its processes is killed", { timeout }, () =>
  soak({
    ...{ processes: cluster.processes, server: anyProcess, rows: cluster.rows, redis: cluster.redis, outside },
    recovery: (leaseSeconds + 10) * 1000,
    isCluster: true,
  }),
);
