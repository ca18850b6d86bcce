import { forget, storedNames } from "./stored";

// What the server hides from readers (`kSecretFiles`): the tokens of external servers, and what agents were told and have
// read. Nothing of it may stay in this browser.
const secretFiles = ["mcp.json", "mcp-probe-cache.json", "agent_traces"];

// By its path within the project's folder.
export const isSecretFile = (path: string) => secretFiles.some((name) => path.startsWith(name));

// Former versions of the editor have kept such files, under names that end with the coded path and a time.
export function forgetSecretFiles() {
  for (const name of storedNames()) {
    const path = name.split(".").at(-2)?.replaceAll("%2E", ".");
    if (name.startsWith("file.") && path && isSecretFile(path)) forget(name);
  }
}
