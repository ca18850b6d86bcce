import { ApiError } from "../../api/call";
import { session } from "../../session/session";
import { findText, t } from "../../state/language";
import { retry } from "../../state/retry";
import type { Node } from "../../workflow/document";
import { findType, typeTitle } from "../../workflow/nodeTypes";
import { settingsOf } from "../../workflow/settings";
import type { Copy } from "./copies";

// The files of public/examples by their keys in the catalogues, the simplest first. Agents learn from all files.
const files = {
  sync_api: "Sync API",
  if_else: "IF-ELSE",
  expression: "Variable Expression",
  script: "Program Language",
  form_table: "Form To Table",
  bot_order: "Bot Order",
  daily_sum: "Daily Sum",
  feed_chat: "Feed To Chat",
  service: "Web Service",
  each_item: "For Each Item",
  crontab: "Crontab",
  async_api: "Async API",
  mcp: "MCP Server",
  delay: "Delay",
  callback: "Callback",
  aggregation: "Parallel And Aggregation",
  failure: "Error Handler",
  gateway: "Event gateway",
  stop: "Stop execution",
  approval: "Approval",
  syslog: "rsyslog monitor",
};

async function fetchExample(file: string): Promise<Copy> {
  try {
    return await retry(async () => (await fetch(`examples/${file}.json`)).json());
  } catch (error) {
    throw new ApiError("unreachable", String(error));
  }
}

// The files are in English. People get the names and contents in their language, from src/config/locales/*/examples.ini.
// A node that has no name there is named after its kind, like a new one. Whom an example asks is who takes it.
export function inWords(key: string, workflow: Copy): Copy {
  const nodeInWords = (node: Node): Node => {
    const own = (setting: string) => findText(`example_${key}.${node.instId}${setting}`);
    const asked = settingsOf(node).find(({ kind, required }) => kind === "people" && required)?.key;
    const parameters = Object.entries(node.parameters).map(([setting, value]) => [
      setting,
      own(`_${setting}`) ?? (setting === asked ? [session.me!.user] : value),
    ]);
    return { ...node, name: own("") ?? typeTitle(node.template), parameters: Object.fromEntries(parameters) };
  };
  return {
    ...workflow,
    name: t(`examples.${key}`),
    desc: t(`examples.${key}_text`),
    apps: workflow.apps.map(nodeInWords),
    stickyNotes: workflow.stickyNotes?.map((note) => ({
      ...note,
      content: findText(`example_${key}.note`) ?? note.content,
    })),
  };
}

export const fetchExampleInWords = async (key: string): Promise<Copy> =>
  inWords(key, await fetchExample(files[key as keyof typeof files]));

// Only those whose kinds of nodes this server has.
export async function fetchExamples() {
  const all = Object.entries(files).map(async ([key, file]) => ({ key, workflow: await fetchExample(file) }));
  return (await Promise.all(all)).filter(({ workflow }) => workflow.apps.every(({ template }) => findType(template)));
}
