// The workflows of a soak. Each run gives the ids of the events that have started it.
import assert from "node:assert/strict";
import { api, documentOf } from "../cluster/workflows.mjs";

const output = (text) => ["workflow-output", { workflow_output: text }];
const fromBody = output("{{n0.output.0.Body.id}}");
// A node that a kill has cut off is tried again.
const retried = { errorHandler: { operation: "retry", retryCount: 10, retryInterval: 0 } };

// What the node `from` gives, once both people have agreed and one has filled in the form.
const askPeople = (form) => [
  [
    "approval",
    { title: "Soak", attr: "All", members: ["ida", "bob"], timeout: 0, true: "n2", false: "n3", timeout_branch: "n3" },
    { connections: ["n2", "n3"] },
  ],
  ["form-task", { form, members: ["ida"], attr: "ANY" }, { connections: ["n4"] }],
  ["throw-exception", { name: "nobody has refused" }, { connections: [] }],
];

const daemon = (url) => `import os, time, urllib.request
while True:
    try:
        urllib.request.urlopen("${url}/daemon/%d" % os.getpid(), timeout=5).read()
    except OSError:
        pass
    time.sleep(1)`;

// `outside` has the addresses and credentials of what the workflows listen to and call. Resolves to the id and path of
// each workflow, by its name.
export async function saveWorkflows(owner, { peer, feed, form, bot, list, topic, syslogPort }) {
  const all = {
    fast: [[api("sync-api"), fromBody], "fast"],
    standard: [[api("sync-api"), fromBody]],
    order: [
      [
        api("async-api"),
        ["api-request", { method: "GET", url: `${peer}/{{execution_uid()}}/{{node_id()}}`, timeout: 60 }, retried],
        fromBody,
      ],
    ],
    script: [
      [
        api("async-api"),
        ["shell-script", { code: "printf %s '{{n0.output.0.Body.id}}'" }, retried],
        output("{{n1.output.0}}"),
      ],
    ],
    people: [[api("async-api"), ...askPeople(form), fromBody]],
    clock: [[["crontab", { expr: "* * * * * *", allow_repeated: true }], output("tick")]],
    feed: [[["rss-trigger", { feeds: feed, expr: "*/5 * * * * *", opml: "" }], output("{{n0.output.0}}")]],
    list: [[["redis-trigger", { cred: list, key: "orders", method: "lpush", select: 1 }], output("{{n0.output.0}}")]],
    topic: [[["kafka-trigger", { cred: topic, topic: "orders", group_id: "soak" }], output("{{n0.output.0}}")]],
    syslog: [
      [
        ["rsyslog-trigger", { protocol: "tcp", listen_host: "127.0.0.1", listen_port: syslogPort }],
        output("{{n0.output.0.message}}"),
      ],
    ],
    bot: [
      [
        [
          "telegram-bot-trigger",
          {
            ...{ cred: bot, text_input_scope: "command", command: "/order", keyword_match: "exact" },
            cmd_parameters: [{ type: "Integer", short: "n", description: "Number", default_value: "0" }],
          },
        ],
        [
          "send-telegram-bot-msg",
          {
            cred: -1,
            chatid_type: "Message",
            msg_type: "text",
            parse_mode: "Markdown",
            text: "/{{execution_uid()}}/{{node_id()}}",
          },
          retried,
        ],
        output("bot-{{n0.output.0.cmdParameters.n}}"),
      ],
    ],
    daemon: [[["daemon", { language: "python3", type: "cmd", process_count: 1, code: daemon(peer) }]]],
  };
  const saved = {};
  for (const [name, document] of Object.entries(all)) {
    const { id, triggerUrl, error } = await owner.post("/v1/workflow/create", { ...documentOf(...document), name });
    assert.equal(error, undefined, name);
    saved[name] = { id, path: triggerUrl && new URL(triggerUrl).pathname };
  }
  return saved;
}
