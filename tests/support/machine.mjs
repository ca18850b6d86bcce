// What a server sees of its machine, in the hands of a test.
import { execFileSync } from "node:child_process";
import { mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { fileURLToPath } from "node:url";

// Give `env` to the server.
export function testMachine() {
  const folder = mkdtempSync(join(tmpdir(), "quenrift-machine-"));
  const [library, file] = [join(folder, "machine.so"), join(folder, "state")];
  const source = fileURLToPath(new URL("machine.cpp", import.meta.url));
  execFileSync("g++", ["-std=c++20", "-O2", "-shared", "-fPIC", "-o", library, source]);
  const state = new BigInt64Array(3);
  const change = (at, value) => {
    state[at] = BigInt(value);
    writeFileSync(file, state, { flag: "r+" });
  };
  writeFileSync(file, state);
  return {
    env: { LD_PRELOAD: library, MACHINE_STATE: file },
    // -3600: an hour back from the real time.
    setClock: (seconds) => change(0, seconds),
    // A full disk takes no new files.
    fillDisk: (isFull) => change(1, isFull ? 1 : 0),
    // A disk that hangs ends no flush.
    hangDisk: (hangs) => change(2, hangs ? 1 : 0),
    remove: () => rmSync(folder, { recursive: true }),
  };
}
