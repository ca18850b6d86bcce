// Engines that speak the Docker API on a socket of their own: one that plays it, and a real Podman where it can run.
import { execFileSync, spawn, spawnSync } from "node:child_process";
import { chmod, copyFile, mkdir, mkdtemp, rm, symlink, writeFile } from "node:fs/promises";
import { createServer } from "node:http";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { setTimeout as pause } from "node:timers/promises";

const shellImage = "bash:devel";

function frame(stream, piece) {
  const head = Buffer.alloc(8);
  head[0] = stream;
  head.writeUInt32BE(piece.length, 4);
  return Buffer.concat([head, piece]);
}

// Its "containers" are processes of this machine, where the files have the same paths. `images` are those that it has;
// what it has been asked to create stands in `created`, and `containers` holds those that are left. `answer` may give, or
// resolve to, what a call gets instead.
export async function playEngine({ images = [shellImage], answer = () => undefined } = {}) {
  const folder = await mkdtemp(join(tmpdir(), "engine-"));
  const socket = join(folder, "docker.sock");
  const containers = new Map();
  const created = [];
  const networks = [];
  const pulls = [];

  function start(container) {
    const [program, ...args] = container.wanted.Cmd;
    const env = {
      PATH: process.env.PATH,
      ...Object.fromEntries(container.wanted.Env.map((one) => one.split(/=(.*)/s))),
    };
    container.process = spawn(program, args, { env, detached: true, stdio: ["ignore", "pipe", "pipe"] });
    for (const [stream, pipe] of [
      [1, container.process.stdout],
      [2, container.process.stderr],
    ])
      pipe.on("data", (piece) => {
        container.log.push(frame(stream, piece));
        for (const reader of container.readers) reader.write(container.log.at(-1));
      });
    container.ended = new Promise((resolve) =>
      container.process.on("close", (code) => {
        for (const reader of container.readers) reader.end();
        container.status = code ?? 137;
        resolve();
      }),
    );
  }
  const kill = (container, signal) => {
    try {
      process.kill(-container.process.pid, signal);
    } catch {
      // It has ended already, or never begun.
    }
  };

  const routes = {
    "GET images": ([name]) => (images.includes(name) ? {} : [404, "No such image"]),
    "POST images": (_, { query }) => {
      pulls.push(query.get("fromImage"));
      images.push(query.get("fromImage"));
      return {};
    },
    "GET networks": ([name]) => (networks.some(({ Name }) => Name === name) ? {} : [404, "network not found"]),
    "POST networks": ([action], { body }) => {
      if (action === "prune") return {};
      const range = JSON.stringify(body.IPAM);
      if (range && networks.some(({ IPAM }) => JSON.stringify(IPAM) === range))
        return [403, "Pool overlaps with other one on this address space"];
      networks.push(body);
      return [201, {}];
    },
    "GET containers": async ([name, part], { query, response }) => {
      if (name === "json") {
        const [label, value] = JSON.parse(query.get("filters")).label[0].split("=");
        return [...containers]
          .filter(([, { wanted }]) => wanted.Labels[label] === value)
          .map(([id, { wanted }]) => ({ Names: [`/${id}`], Labels: wanted.Labels }));
      }
      const container = containers.get(name);
      if (!container) return [404, `No such container: ${name}`];
      if (part === "json") return { State: { OOMKilled: false } };
      response.writeHead(200);
      for (const piece of container.log) response.write(piece);
      if (container.status === undefined) container.readers.push(response);
      else response.end();
      return null;
    },
    "POST containers": async ([name, action], { query, body }) => {
      if (name === "create") {
        containers.set(query.get("name"), { wanted: body, log: [], readers: [] });
        created.push(body);
        return [201, {}];
      }
      const container = containers.get(name);
      if (!container) return [404, `No such container: ${name}`];
      if (action === "start") start(container);
      if (action === "stop") {
        kill(container, "SIGTERM");
        await Promise.race([container.ended, pause(1000 * query.get("t"))]);
        kill(container, "SIGKILL");
      }
      if (action !== "wait") return [204, ""];
      await container.ended;
      return { StatusCode: container.status };
    },
    "DELETE containers": ([name]) => {
      if (!containers.has(name)) return [404, `No such container: ${name}`];
      kill(containers.get(name), "SIGKILL");
      containers.delete(name);
      return [204, ""];
    },
  };

  const http = createServer(async (request, response) => {
    let text = "";
    for await (const piece of request) text += piece;
    const { pathname, searchParams: query } = new URL(request.url, "http://docker");
    const [subject, ...path] = pathname.slice(1).split("/").map(decodeURIComponent);
    const call = { query, body: text && JSON.parse(text), response };
    const result =
      (await answer(`${request.method} ${pathname}`)) ?? (await routes[`${request.method} ${subject}`](path, call));
    if (result === null) return;
    const [status, content] = Array.isArray(result) && typeof result[0] === "number" ? result : [200, result];
    const told = status >= 400 ? { message: content } : content;
    response.writeHead(status).end(typeof told === "string" ? told : JSON.stringify(told));
  });
  await new Promise((resolve) => http.listen(socket, resolve));
  return {
    host: `unix://${socket}`,
    containers: async () => [...containers.keys()],
    created,
    networks,
    pulls,
    stop: async () => {
      for (const container of containers.values()) kill(container, "SIGKILL");
      await new Promise((resolve) => http.close(resolve).closeAllConnections());
      await rm(folder, { recursive: true, force: true });
    },
  };
}

// With an image that holds nothing but a shell. Resolves to why not, where this machine can't run containers.
export async function startPodman() {
  if (process.getuid() !== 0) return "only root can start them here";
  for (const program of ["podman", "runc", "busybox"])
    if (spawnSync(program, ["--help"]).error) return `${program} isn't installed`;
  const folder = await mkdtemp("/tmp/podman-"); // Podman refuses long paths
  await writeFile(
    join(folder, "containers.conf"),
    `[containers]\ndefault_ulimits = ["nofile=1024:1024", "nproc=1024:1024"]\n
[engine]\ncgroup_manager = "cgroupfs"\nruntime = "runc"\nevents_logger = "file"\n`,
  );
  const env = { ...process.env, CONTAINERS_CONF: join(folder, "containers.conf") };
  const own = ["--storage-driver", "vfs", "--root", join(folder, "storage"), "--runroot", join(folder, "run")];
  const podman = (args, options) => execFileSync("podman", [...own, ...args], { env, encoding: "utf8", ...options });

  const root = join(folder, "image");
  await mkdir(join(root, "bin"), { recursive: true });
  await mkdir(join(root, "tmp"));
  const busybox = execFileSync("sh", ["-c", "command -v busybox"], { encoding: "utf8" }).trim();
  await copyFile(busybox, join(root, "bin/busybox"));
  await chmod(join(root, "bin/busybox"), 0o755);
  for (const name of ["sh", "cat", "sleep", "id", "yes"]) await symlink("busybox", join(root, "bin", name));

  let service;
  const stop = async () => {
    service?.kill("SIGTERM");
    podman(["rm", "--all", "--force", "--time", "0"], { stdio: "ignore" });
    podman(["network", "prune", "--force"], { stdio: "ignore" });
    await rm(folder, { recursive: true, force: true });
  };
  try {
    execFileSync("tar", ["-C", root, "-cf", join(folder, "image.tar"), "."]);
    podman(["import", join(folder, "image.tar"), shellImage], { stdio: "pipe" });
    podman(["run", "--rm", shellImage, "sh", "-c", "true"], { stdio: "pipe" });
  } catch (error) {
    await stop();
    return `Podman can't run any: ${error.stderr || error}`;
  }
  const socket = join(folder, "podman.sock");
  service = spawn("podman", [...own, "system", "service", "--time", "0", `unix://${socket}`], { env, stdio: "ignore" });
  return {
    host: `unix://${socket}`,
    containers: async () => podman(["ps", "--all", "--format", "{{.Names}}"]).split("\n").filter(Boolean),
    stop,
  };
}
