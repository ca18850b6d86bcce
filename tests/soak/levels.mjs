// How much memory and how many threads, open files and child processes a server has, and whether that stays level.
import { execFile } from "node:child_process";
import { readdir, readFile } from "node:fs/promises";
import { promisify } from "node:util";

async function countChildren(pid) {
  const { stdout } = await promisify(execFile)("ps", ["-eo", "pid=,ppid="]);
  const parents = stdout
    .trim()
    .split("\n")
    .map((line) => line.trim().split(/\s+/).map(Number));
  const family = new Set([pid]);
  for (let size = 0; size < family.size;) {
    size = family.size;
    for (const [child, parent] of parents) if (family.has(parent)) family.add(child);
  }
  return family.size - 1;
}

// Threads with a database connection each: up to twelve while there is much to write, and one or two at other times.
async function countConnections(pid) {
  const threads = await readdir(`/proc/${pid}/task`);
  const names = await Promise.all(
    threads.map((id) => readFile(`/proc/${pid}/task/${id}/comm`, "utf8").catch(() => "")),
  );
  return names.filter((name) => name === "storage\n").length;
}
const memoryOfConnection = 0.3; // MB

// The figures without database connections, whose number follows the load.
async function measure(pid) {
  const connections = await countConnections(pid);
  const status = await readFile(`/proc/${pid}/status`, "utf8");
  const read = (name) => Number(status.match(new RegExp(`^${name}:\\s+(\\d+)`, "m"))[1]);
  const files = (await readdir(`/proc/${pid}/fd`)).length;
  return {
    memory: read("RssAnon") / 1024 - connections * memoryOfConnection,
    threads: read("Threads") - connections,
    files: files - connections,
    children: await countChildren(pid),
  };
}

// So much may a figure grow from the second to the last quarter of a process's life: memory in MB, and what a busier
// machine adds in threads and connections.
const allowed = { memory: (before) => 4 + before / 10, threads: () => 10, files: () => 40, children: () => 4 };

// Looks at a process every `interval` milliseconds, once it has had `warmUp`. end() gives the lowest figures in the second
// and in the last quarter of that time: a busy moment doesn't raise them, but a leak does. It gives nothing after a short
// life.
export function watchLevels(pid, name, { interval, warmUp }) {
  const begin = Date.now();
  const samples = [];
  const timer = setInterval(async () => {
    const sample = Date.now() > begin + warmUp && (await measure(pid).catch(() => {})); // it may just have been killed
    if (sample) samples.push(sample);
  }, interval);
  const during = (part) =>
    Object.fromEntries(Object.keys(allowed).map((key) => [key, Math.min(...part.map((each) => each[key]))]));
  return {
    end() {
      clearInterval(timer);
      const quarter = Math.floor(samples.length / 4);
      if (quarter === 0) return [];
      const [early, late] = [samples.slice(quarter, 2 * quarter), samples.slice(-quarter)].map(during);
      const life = { name, seconds: Math.round((Date.now() - begin) / 1000), early, late };
      console.log(describe(life));
      return [life];
    },
  };
}

const describe = ({ name, seconds, early, late }) =>
  `${name}, ${seconds} s: ` +
  Object.keys(allowed)
    .map((key) => `${key} ${Math.round(early[key])} -> ${Math.round(late[key])}`)
    .join(", ");

// What has grown within a life, or from the first life to the last: a process may not begin higher than the first one has
// ended. That one began with an empty database, of which its caches had nothing to hold.
export function growing(lives) {
  const grows = (key, from, to) => to[key] > from[key] + allowed[key](from[key]);
  const keys = Object.keys(allowed);
  const within = lives.filter(({ early, late }) => keys.some((key) => grows(key, early, late))).map(describe);
  const [first, last] = [lives[0], lives.at(-1)];
  const between = keys.filter((key) => grows(key, first.late, last.early));
  return [...within, ...between.map((key) => `${key} of ${describe(first)}; ${describe(last)}`)];
}
