// Importing 100,000 rows of CSV into a data table, beside sqlite3's own import of the same file, and the first page of a
// table with a million rows.
//     node bench/data_tables.mjs        after scripts/build; needs curl
import { spawnSync } from "node:child_process";
import { writeFileSync } from "node:fs";
import { join } from "node:path";
import { administrator } from "../tests/api/people.mjs";
import { startServer } from "../tests/support/server.mjs";

const rounds = 5;
const rows = 100_000;
const columns = ["name", "mail", "city", "amount", "paid", "day", "note"];

const median = (times) => times.sort((one, other) => one - other)[Math.floor(times.length / 2)];
async function timed(work) {
  const start = performance.now();
  const result = await work();
  if (result?.error) throw new Error(JSON.stringify(result.error));
  return performance.now() - start;
}

const server = await startServer();
try {
  const admin = await administrator(server);
  const file = join(server.folder, "rows.csv");
  const lines = Array.from(
    { length: rows },
    (_, at) =>
      `Person ${at},person${at}@example.org,"Town, ${at % 100}",${at / 4},${at % 2},2026-03-02,"some ""note"""`,
  );
  writeFileSync(file, [columns.join(","), ...lines].join("\n") + "\n");

  const create = async () => (await admin.post("/v1/data_table/create", { name: "Bench", columns: [] })).uid;
  const headers = ["-H", `Cookie: ${admin.cookie}`, "-H", "Project: 0", "-H", "Expect:"];
  const load = (uid) => {
    const form = ["-F", `uid=${uid}`, "-F", `file=@${file}`];
    const { stdout } = spawnSync("curl", ["-s", ...headers, ...form, `${server.url}/v1/data_table/import`]);
    return JSON.parse(stdout).response;
  };
  const own = [];
  const theirs = [];
  for (let round = 0; round < rounds; ++round) {
    const uid = await create();
    own.push(await timed(() => load(uid)));
    const database = join(server.folder, `theirs-${round}.db`);
    theirs.push(await timed(() => spawnSync("sqlite3", [database, ".mode csv", `.import ${file} rows`]).error));
  }
  const [ours, sqlite] = [median(own), median(theirs)];
  console.log(`import of ${rows} rows: ${ours.toFixed()} ms; by sqlite3 ${sqlite.toFixed()} ms`);

  const uid = await create();
  for (let part = 0; part < 10; ++part) await load(uid);
  const page = () => admin.post("/v1/data_table/rows", { uid, limit: 50, offset: 0 });
  const { total } = await page();
  const times = [];
  for (let round = 0; round < 20; ++round) times.push(await timed(page));
  console.log(
    `first page of ${total} rows: ${median(times).toFixed(1)} ms, at most ${Math.max(...times).toFixed(1)} ms`,
  );
} finally {
  await server.stop();
}
