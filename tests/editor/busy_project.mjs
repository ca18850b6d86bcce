// Gives a server something of everything that the pages show, with names as long and odd as people's are.
import assert from "node:assert/strict";
import { setTimeout as pause } from "node:timers/promises";
import { administrator, colleague } from "../api/people.mjs";

const longName = "Reconcile_the_invoices_of_all_branch_offices_with_the_bank_statements and tell the bookkeepers";

// Nodes that follow one another, each given as [template, parameters].
export function chain(...nodes) {
  return nodes.map(([template, parameters = {}], at) => ({
    instId: `n${at}`,
    name: `Step ${at + 1}`,
    template,
    positions: [300 * at, 0],
    parameters,
    connections: at + 1 < nodes.length ? [`n${at + 1}`] : [],
  }));
}

export const byHand = ["start-trigger"];
export const tells = (word) => ["workflow-output", { workflow_output: JSON.stringify(word) }];
export const fails = ["throw-exception", { name: "Trouble", content: "The warehouse doesn't answer" }];
export const calls = (id) => ["workflow-execute", { child_workflow_id: id, operation: "sync", data: "{}" }];
export const api = (module, name, more = {}) => [
  "sync-api",
  { method: "POST", module, function: name, login_verification: "None", ...more },
];

// The administrator, with ways to make things that fail the test when the server refuses them.
export async function builder(server) {
  const owner = await administrator(server);
  async function post(path, body) {
    const answer = await owner.post(`/v1/${path}`, body);
    assert.equal(answer.error?.message, undefined, path);
    return answer;
  }
  const save = async (name, apps, more = {}) =>
    post("workflow/create", { name, desc: "", engine: "standard", enabled: true, storeInDb: true, apps, ...more });

  // Resolves to the run's uid once it has this status.
  async function run({ id }, status) {
    const { uid } = await post("workflow/run", { id, data: "{}" });
    if (status === "stop") await post("execution/stop", { uid });
    for (const end = Date.now() + 60_000; (await post("execution/result", { uid })).status !== status; await pause(20))
      assert.ok(Date.now() < end, `a run never became "${status}"`);
    return uid;
  }
  return { owner, post, save, run };
}

export async function fillProject(server) {
  const { owner, post, save, run } = await builder(server);

  const schedules = {
    "Morning report": "30 8 * * 1-5",
    "Close the month": "0 6 1 * *",
    "Clean the archive": "15 3 * 1,7 0",
  };
  for (const [name, expr] of Object.entries(schedules)) await save(name, chain(["crontab", { expr }], tells("ok")));

  const tool = [
    "mcp-tool",
    { name: "find_article", desc: "Finds an article by its name", input_schema: '{"properties":{"what":{}}}' },
  ];
  await save("Shop tools", chain(["mcp-trigger", { name: "Shop", type: "streamable_http" }], tool, tells("tea")));

  const price = await save("Quote a price", chain(api("shop", "quote_a_price_for_business_customers"), tells(12)), {
    engine: "fast",
    storeInDb: false,
  });
  await owner.post(new URL(price.triggerUrl).pathname);

  const mail = await save("Send the confirmation", chain(byHand, tells("croissants")));
  const order = await save("Take an order", chain(byHand, calls(mail.id)), { desc: "Checks and confirms an order." });
  const broken = await save(longName, chain(byHand, fails), { desc: `${longName}. `.repeat(4) });
  const waiting = await save("Wait for the payment", chain(byHand, ["callback"]));
  await run(order, "done");
  await run(broken, "error");
  await run(waiting, "stop");
  await run(waiting, "doing");

  const parameters = { host: "db.example.com", port: 3306, user: "reader", password: "secret", database: "shop" };
  await post("credential/create", { name: longName, desc: "Reads only", template: "database-config", parameters });
  await post("env_variable/create", { key: "SUPPORT_ADDRESS", type: "string", value: longName.repeat(3) });
  await post("snippet/edit", { filename: "format_the_address_for_the_label.py", language: "python3", code: "print()" });
  const [{ uid: agentUid }] = (await owner.get("/v1/agent/list")).list;
  const task = { name: longName, agentUid, taskPrompt: "Count the orders.", scheduleType: "weekly", dayTime: "08:00" };
  await post("agent/scheduled-tasks", { ...task, weekdays: [1, 2, 3, 4, 5] });
  await post("project/create", { name: longName });
  await post("role/create", { name: "bookkeeping", description: longName });
  await colleague(server, owner, "maximiliane.oberhausen@accounting.example.com");
}
