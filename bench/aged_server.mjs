// A server after two years of use, and whether it is as quick as on its first day: a million runs with three nodes each,
// 20,000 files and a data table of a million rows. A line for each call of a page, and for calls of a workflow while the
// server is idle, backed up and cleaned up, beside its target.
//     node bench/aged_server.mjs [runs]        after scripts/build; needs the packages sqlite3 and curl
import { execFile, spawnSync } from "node:child_process";
import { mkdirSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { setTimeout as pause } from "node:timers/promises";
import { promisify } from "node:util";
import { administrator, query } from "../tests/api/people.mjs";
import { startServer } from "../tests/support/server.mjs";
import { call, postSteadily, publish, unindexed } from "./published_workflow.mjs";

const runs = Number(process.argv[2] ?? 1_000_000);
const workflows = 50;
const pageTarget = 100; // milliseconds
const callTarget = 20;
const callsPerSecond = 1500;

const server = await startServer();
const database = join(server.folder, "quenrift.db");
const sqlite = (sql) => {
  const { status, stderr } = spawnSync("sqlite3", [database], { input: sql, maxBuffer: 2 ** 30 });
  if (status !== 0 || stderr.length > 0) throw new Error(stderr.toString());
};

// Copies the rows of `table` that `sample` selects as often as there are runs, with some columns changed.
function copies(table, sample, changed) {
  const names = spawnSync("sqlite3", [database, `select name from pragma_table_info('${table}') where name<>'id'`]);
  const columns = names.stdout.toString().trim().split("\n");
  const values = columns.map((name) => changed[name] ?? `s.\`${name}\``);
  return `with recursive n(i) as (select 1 union all select i+1 from n where i<${runs})
    insert into ${table} (${columns.map((name) => `\`${name}\``)}) select ${values} from n cross join ${table} s where ${sample};`;
}

function fillRuns() {
  const uid = "cast(300000000000000000+i as text)";
  const time = `strftime('%Y-%m-%d %H:%M:%f','now','localtime','-'||((${runs}-i)*${(730 * 86_400) / runs})||' seconds')`;
  const times = { start_at: time, end_at: time, create_at: time, update_at: time };
  const workflow_id = `i%${workflows}+1`;
  const first = "(select min(id) from execution)";
  const ofFirst = `s.execution_uid=(select uid from execution where id=${first}) and s.id<1000`;
  sqlite(`begin;
    ${copies("app_inst", ofFirst, { uid: `s.node_id||${uid}`, execution_uid: uid, workflow_id })}
    ${copies("execution", `s.id=${first}`, { uid, workflow_id, status: "iif(i%49,'done','error')", ...times })}
    commit;`);
}

function fillFiles(project) {
  const folder = join(server.folder, "space", project, "many");
  mkdirSync(folder, { recursive: true });
  for (let file = 0; file < 20_000; ++file) writeFileSync(join(folder, `${file}.txt`), "x".repeat(1000));
}

async function fillTable(admin) {
  const { uid } = await admin.post("/v1/data_table/create", { name: "Customers", columns: [] });
  const file = join(server.folder, "rows.csv");
  const lines = Array.from({ length: 100_000 }, (_, at) => `Person ${at},Town ${at % 100},${at / 4}`);
  writeFileSync(file, ["name,city,amount", ...lines].join("\n") + "\n");
  const headers = ["-H", `Cookie: ${admin.cookie}`, "-H", "Project: 0", "-H", "Expect:"];
  for (let part = 0; part < 10; ++part)
    spawnSync("curl", [
      "-s",
      ...headers,
      "-F",
      `uid=${uid}`,
      "-F",
      `file=@${file}`,
      `${server.url}/v1/data_table/import`,
    ]);
  return uid;
}

const show = (name, found, target) => console.log(`${name.padEnd(44)} ${found.padStart(10)}   wanted: ${target}`);

async function page(admin, name, path, body) {
  const times = [];
  for (let round = 0; round < 9; ++round) {
    const began = performance.now();
    const answer = await admin.post(`/v1/${path}`, body);
    if (answer.error?.code) throw new Error(`${name}: ${answer.error.message}`);
    times.push(performance.now() - began);
  }
  const [first, median] = [times[0], times.sort((one, other) => one - other)[4]];
  show(name, `${median.toFixed(0)} ms`, `${pageTarget} ms (at first ${first.toFixed(0)})`);
}

// How calls fare while `work` goes on.
async function calls(name, url, work) {
  const [{ median, p99 }] = await Promise.all([postSteadily(url, call, callsPerSecond, 10), work?.()]);
  show(`calls ${name}: 99 in 100`, `${p99.toFixed(1)} ms`, `${callTarget} ms (half of them ${median.toFixed(1)})`);
}

try {
  let admin = await administrator(server);
  const { defaultProjectUuid: project } = await admin.post("/v1/user/info");
  const url = new URL(await publish(server, admin, "standard"));
  await server.end();
  fillRuns();
  fillFiles(project);
  await server.start();
  admin = await administrator(server);
  const table = await fillTable(admin);
  // What is older than some minutes has been summed up.
  while (Number(query(server, "select ifnull(max(block), 0) from execution_summary")) < runs / 2048 - 3)
    await pause(500);
  while (unindexed(server) > 0) await pause(500);

  await page(admin, "runs", "execution/list", { limit: 20, offset: 0, status: [""] });
  await page(admin, "runs of a workflow that failed", "execution/list", {
    limit: 20,
    workflowId: 1,
    status: ["error"],
  });
  await page(admin, "workflows", "workflow/list", { limit: 20, offset: 0, enabled: -1 });
  await page(admin, "overview", "workflow/run_overview", {});
  await page(admin, "node times of a busy workflow", "workflow/running_appinst_count", { workflowId: 1 });
  await page(admin, "a file saved beside 20,000", "file/update", {
    filename: "1.txt",
    key: "many/1.txt",
    content: "y",
  });
  const city = { column: "city", operator: "contains", value: "Town 42" };
  await page(admin, "a filtered table of a million rows", "data_table/rows", {
    uid: table,
    limit: 20,
    filters: [city],
  });

  spawnSync("sync"); // what the filling has left to the disk would hold up the calls
  const address = server.url + url.pathname;
  await calls("idle otherwise", address);
  await calls("during a backup", address, () =>
    promisify(execFile)("sqlite3", [database, ".timeout 10000", `vacuum into '${join(server.folder, "copy.db")}'`]),
  );
  await admin.post("/v1/user/set_log_config", { enabled: true, days: "30" });
  await calls("during a clean-up", address, () => admin.post("/v1/execution/delete_all"));
} finally {
  await server.stop();
}
