// With `EnableDocker`, scripts run in containers.
import assert from "node:assert/strict";
import { execFileSync } from "node:child_process";
import { test } from "node:test";
import { setTimeout as pause } from "node:timers/promises";
import { playEngine, startPodman } from "../support/container_engines.mjs";
import { startServer } from "../support/server.mjs";
import { administrator } from "../api/people.mjs";
import { startNode, stopNode, tryNode, until } from "../api/trials.mjs";

async function serverWith(t, engine, settings = "") {
  const server = await startServer({ settings: `EnableDocker = true\n${settings}`, env: { DOCKER_HOST: engine.host } });
  t.after(server.stop);
  return server;
}

const shell = (code, more) => ({ type: "cmd", language: "shell", code, timeout: 60, ...more });

const engines = [
  ["an engine that is played", playEngine],
  ["Podman", startPodman],
];
for (const [name, start] of engines)
  test(`scripts run in containers of ${name}`, async (t) => {
    const engine = await start();
    if (typeof engine === "string") return t.skip(engine);
    t.after(engine.stop);
    const server = await serverWith(t, engine);
    const owner = await administrator(server);
    const run = (...script) => tryNode(owner, "script-task", shell(...script), { name: "O'Hara $(id)" });
    const running = async (count) => (await engine.containers()).length === count;

    await t.test("what it prints is the output, without its errors, as outside of a container", async () => {
      const { output, error } = await run(`echo "$2" >&2; printf '{"a": 1, "name": "%s"}' "{{start.output.0.name}}"`, {
        params: ["-x", "a 'b\n"],
      });
      assert.deepEqual([error, output], ["", { a: 1, name: "O'Hara $(id)" }]);
    });

    await t.test("stored snippets run in one, also several at once", async () => {
      const paths = [];
      for (const filename of ["one.sh", "two.sh"]) {
        const { id } = await owner.post("/v1/snippet/edit", { filename, language: "shell", code: `echo ${filename}` });
        paths.push((await owner.get(`/v1/snippet/get/${id}`)).filepath);
      }
      const several = { language: "shell", type: "cmd", run_mode: "parallel", snippet_list: paths };
      const { output } = await tryNode(owner, "multi-script-task", several);
      assert.deepEqual(
        Object.values(output).map((result) => result.output),
        ["one.sh\n", "two.sh\n"],
      );
    });

    await t.test("a parameter that none can take is told without its value", async () => {
      for (const [param, told] of [
        ["a\0b", "holds a zero byte"],
        ["x".repeat(200_000), "hand them over as files"],
      ])
        assert.match((await run("true", { params: [param] })).error, new RegExp(`^[^\0]{0,99}${told}`));
    });

    await t.test("a failure tells the log and the status", async () => {
      const { error, reason } = await run("echo before; no-such-program; exit 3");
      assert.match(error, /^before\n[^]*no-such-program[^]*exit status 3$/);
      assert.equal(reason.code, "code_line");
      // The status of a program that somebody has killed, mostly the kernel.
      assert.match(
        (await run("echo before; exit 137")).error,
        /^before\nkilled, .* 1024 MiB of memory\nexit status 137$/,
      );
    });

    await t.test("one that takes too long, is stopped or prints without end leaves none", async () => {
      assert.match((await run("sleep 60", { timeout: 2 })).error, /^execute command timeout$/);
      await stopNode(owner, () => running(1), "script-task", shell("sleep 60"));
      assert.match((await run("yes $(printf %08000d 1)")).error, /printed more than 64 MiB/);
      await until(() => running(0), "a container is left");
    });

    await t.test("they end with the server, however it ends", async () => {
      const begin = async () => {
        await startNode(owner, "script-task", shell("sleep 600", { timeout: 1000 }));
        await until(() => running(1), "it doesn't begin");
      };
      const restart = async () => {
        await server.start();
        await owner.signIn("quenrift", server.password);
      };
      const gone = () => until(() => running(0), "a container is left");
      await begin();
      await server.end();
      assert.ok(await running(0));

      await restart();
      await begin();
      await server.kill();
      await gone();

      // With its reaper dead too, the next server removes them.
      await restart();
      await begin();
      const reaper = execFileSync("pgrep", ["-P", server.process.pid, "-f", "--", "--reaper"], { encoding: "utf8" });
      process.kill(Number(reaper), "SIGKILL");
      await server.kill();
      assert.ok(await running(1));
      await restart();
      await gone();
    });

    await t.test("a trial runs in one, too; what has no image runs here", async () => {
      const trial = await owner.post("/v1/snippet/debug", { language: "shell", code: 'echo "$1"', params: ["tried"] });
      assert.match(trial.output, /tried\n$/);
      const lua = { language: "lua_vm", code: "function main_handler() return io.popen('id -u'):read('*a') end" };
      assert.match((await run("", lua)).output, /^\d+\n$/);
    });
  });

test("an engine gets what keeps scripts within their limits", async (t) => {
  const engine = await playEngine({ images: [] });
  t.after(engine.stop);
  const server = await serverWith(t, engine, "MaxScriptMemory = 128\nDockerSubnet = 10.9.8.7/16");
  const owner = await administrator(server);
  const { uuid } = await owner.post("/v1/project/create", { name: "Other" });
  for (const code of ["print(1)", "print(2)"])
    assert.equal((await tryNode(owner, "python-script", { type: "cmd", code })).error, "");
  assert.deepEqual(engine.pulls, ["python:3.13.0b1-alpine3.19"]);
  const { HostConfig: limits, Cmd } = engine.created[0];
  assert.deepEqual([limits.Memory, limits.MemorySwap, limits.CpuQuota], [128 << 20, 128 << 20, 30_000]);
  assert.deepEqual([limits.Mounts[0].Source, limits.Mounts[0].ReadOnly], [Cmd.at(-1), true]);

  // Each project has a network; the second can't have the same range.
  owner.headers.Project = uuid;
  assert.equal((await tryNode(owner, "shell-script", { code: "true" })).error, "");
  assert.equal(engine.networks[0].IPAM.Config[0].Subnet, "10.9.0.0/16");
  assert.deepEqual([engine.networks.length, engine.networks[1].IPAM], [2, undefined]);
});

test("scripts wait for a free place without losing their time", async (t) => {
  const engine = await playEngine();
  t.after(engine.stop);
  const server = await serverWith(t, engine, "MaxContainerParallel = 1");
  const owner = await administrator(server);
  const run = () => tryNode(owner, "shell-script", { code: "date +%s%N; sleep 2; date +%s%N", timeout: 3 });
  const runs = await Promise.all([run(), run()]);
  const times = runs.map(({ output, error }) => (assert.equal(error, ""), output.trim().split("\n").map(BigInt)));
  const [[, end], [begin]] = times.sort(([one], [other]) => Number(one - other));
  assert.ok(begin >= end, "they ran at once");
});

test("an engine that fails is told apart from a script that does", async (t) => {
  const failures = {
    "POST /images/create": { status: "Pulling" },
    "POST /containers/create": [500, "no space left on device"],
  };
  const engine = await playEngine({ answer: (call) => failures[call.replace(/quenrift-[^/]+/, "NAME")] });
  t.after(engine.stop);
  const server = await serverWith(t, engine);
  const owner = await administrator(server);
  const fail = async (template = "shell-script") => tryNode(owner, template, { type: "cmd", code: "" });
  const full = await fail();
  assert.deepEqual([full.error, full.reason.code], ["no space left on device", "container"]);
  failures["POST /images/create"] = [200, '{"status":"Pulling"}\n{"error":"toomanyrequests"}\n'];
  assert.equal((await fail("php-script")).error, "toomanyrequests");
  delete failures["POST /containers/create"];
  failures["POST /containers/NAME/wait"] = { Error: null };
  const odd = await fail();
  assert.deepEqual(
    [odd.error.slice(0, 46), odd.reason.code],
    ["the container engine's answer can't be read: {", "container"],
  );
  failures["POST /containers/NAME/stop"] = new Promise(() => {});
  const slow = await tryNode(owner, "shell-script", { code: "sleep 60", timeout: 1 });
  assert.equal(slow.error, "execute command timeout");
  await engine.stop();
  assert.match((await fail()).error, /^no answer from the container engine at unix:/);
});

test("a container that an engine makes only after the server was killed goes, too", async (t) => {
  let isAsked = false;
  const makeLate = (call) => {
    if (call !== "POST /containers/create") return undefined;
    isAsked = true;
    return pause(1000);
  };
  const engine = await playEngine({ answer: makeLate });
  t.after(engine.stop);
  const server = await serverWith(t, engine);
  await startNode(await administrator(server), "shell-script", { code: "sleep 60" });
  await until(() => isAsked, "it doesn't begin");
  await server.kill();
  await until(() => engine.created.length === 1, "it isn't made");
  await until(async () => (await engine.containers()).length === 0, "a container is left");
});
