// Databases of their own for a test, gone when it stops them.
import { spawn } from "node:child_process";
import { fileURLToPath } from "node:url";

// `kind` is "mariadb" or "postgres". Resolves to the address's parts as a credential takes them, and stop().
export async function startDatabase(kind) {
  const script = fileURLToPath(new URL(`../../scripts/with-${kind}`, import.meta.url));
  const shell = 'echo "$QUENRIFT_TEST_MYSQL$QUENRIFT_TEST_POSTGRES"; cat';
  const env = { ...process.env, QUENRIFT_TEST_MYSQL: "", QUENRIFT_TEST_POSTGRES: "" };
  const child = spawn(script, ["sh", "-c", shell], { env, stdio: ["pipe", "pipe", "inherit"] });
  const exited = new Promise((resolve) => child.once("exit", resolve));
  const address = await new Promise((resolve, reject) => {
    child.stdout.once("data", (line) => resolve(String(line).trim()));
    exited.then((code) => reject(new Error(`${script} ended with ${code}`)));
  });
  const [host, port, database, user, password] = address.split(":");
  const stop = () => {
    child.stdin.end();
    return exited;
  };
  return { account: { host, port: Number(port), database, user, password }, stop };
}
