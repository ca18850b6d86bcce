// Small workflows for the cluster's single cases, and ways to watch their runs.
import assert from "node:assert/strict";
import { administrator, person } from "../api/people.mjs";
import { until } from "../api/trials.mjs";

let saved = 0;

// Each node is [kind, settings, further members]; one leads to the next, unless it names its `connections`.
export function documentOf(nodes, engine = "standard") {
  const apps = nodes.map(([template, parameters = {}, more], place) => ({
    instId: `n${place}`,
    name: `n${place}`,
    template,
    positions: [0, 0],
    parameters,
    connections: place + 1 < nodes.length ? [`n${place + 1}`] : [],
    ...more,
  }));
  return { name: `case ${++saved}`, desc: "", engine, enabled: true, apps };
}

// The start of a published workflow; `kind` is "async-api" or "sync-api".
export const api = (kind) => [
  kind,
  { method: "POST", module: "m", function: `f${++saved}`, login_verification: "None" },
];

export async function toolsFor(cluster, peer) {
  const { cookie } = await administrator(cluster.processes[0]);
  const tools = {};
  tools.through = (server) => Object.assign(person(server, { Project: "0" }), { cookie });

  // A node that calls /RUN/NAME on the peer.
  tools.calling = (name, more) => [
    "api-request",
    { method: "GET", url: `${peer.url}/{{execution_uid()}}/${name}`, timeout: 120 },
    more,
  ];
  // The same, with an answer only after peer.release().
  tools.held = (name, more) => tools.calling(`${name}?hold`, more);
  tools.hits = (uid, name) => peer.hits.get(`/${uid}/${name}`) ?? 0;
  // Resolves to the moment of the call.
  tools.reached = async (uid, name, times = 1) => {
    await until(() => tools.hits(uid, name) >= times, `${uid} doesn't reach "${name}"`);
    return peer.times.get(`/${uid}/${name}`);
  };

  // Resolves to `id`, `path` and start(server), which resolves to the uid of a run of an "async-api".
  tools.save = async (...wanted) => {
    const owner = tools.through(cluster.processes[0]);
    const { id, triggerUrl, error } = await owner.post("/v1/workflow/create", documentOf(...wanted));
    assert.equal(error, undefined);
    const path = triggerUrl && new URL(triggerUrl).pathname;
    const start = async (server) => {
      const { uid, error } = await person(server).post(path);
      assert.equal(error, undefined);
      return uid;
    };
    return { id, path, start };
  };

  async function firstRow(sql, what) {
    let row;
    await until(async () => ([row] = await cluster.rows(sql)).length, what);
    return row;
  }
  tools.ended = (uid) =>
    firstRow(
      `select status, end_at from {execution} e where uid='${uid}' and status in ('done','error','stop')`,
      `${uid} doesn't end`,
    );
  tools.callbackPath = async (uid) => {
    const sql = `select trigger_token token from {app_inst} i where execution_uid='${uid}' and trigger_token<>''`;
    return `/v1/webhook/callback/${(await firstRow(sql, `${uid} has no callback`)).token}`;
  };
  return tools;
}
