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

async function measure(pid) {
  const status = await readFile(`/proc/${pid}/status`, "utf8");
  const read = (name) => Number(status.match(new RegExp(`^${name}:\\s+(\\d+)`, "m"))[1]);
  const files = (await readdir(`/proc/${pid}/fd`)).length;
  return { memory: read("RssAnon") / 1024, threads: read("Threads"), files, children: await countChildren(pid) };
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

// What has grown: within a life, beyond where any life began, since a process of a cluster has more database connections
// while it does the work of one that was killed; or from the first life to the last, since a process may not begin higher
// than those before it.
export function growing(lives) {
  const grows = (key, from, to) => to > from + allowed[key](from);
  const keys = Object.keys(allowed);
  const highest = (key) => Math.max(...lives.map(({ early }) => early[key]));
  const within = lives.filter(({ late }) => keys.some((key) => grows(key, highest(key), late[key]))).map(describe);
  const [first, last] = [lives[0], lives.at(-1)];
  const between = keys.filter((key) => grows(key, first.early[key], last.early[key]));
  return [...within, ...between.map((key) => `${key} of ${describe(first)}; ${describe(last)}`)];
}
