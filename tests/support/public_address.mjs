// A public address that leads to this machine, for what reaches no other ones.
import { execFileSync } from "node:child_process";
import { fileURLToPath } from "node:url";

export const publicAddress = "198.51.99.7";

// Runs a script in a network of its own, where it can listen at that address. Returns the JSON that it prints; where
// nobody can make a network, it skips the test and returns nothing.
export function runWherePublic(test, script) {
  try {
    execFileSync("unshare", ["-rn", "ip", "link", "set", "lo", "up"], { stdio: "ignore" });
  } catch {
    return test.skip("this machine lets nobody make a network");
  }
  const inside = `ip link set lo up && ip address add ${publicAddress}/32 dev lo && exec "$0" "$1"`;
  const command = ["-rn", "sh", "-c", inside, process.execPath, fileURLToPath(script)];
  return JSON.parse(execFileSync("unshare", command, { encoding: "utf8" }));
}
