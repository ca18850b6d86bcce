import { ApiError } from "../../api/call";
import { findType } from "../../workflow/nodeTypes";
import type { Copy } from "./copies";

// The files of public/examples by their keys in the catalogues, the simplest first.
const files = {
  sync_api: "Sync API",
  if_else: "IF-ELSE",
  expression: "Variable Expression",
  script: "Program Language",
  crontab: "Crontab",
  async_api: "Async API",
  mcp: "MCP Server",
  delay: "Delay",
  callback: "Callback",
  parallel: "Parallel",
  aggregation: "Parallel And Aggregation",
  failure: "Error Handler",
  gateway: "Event gateway",
  stop: "Stop execution",
  approval: "Approval",
  syslog: "rsyslog monitor",
};

async function fetchExample(file: string): Promise<Copy> {
  try {
    return await (await fetch(`examples/${file}.json`)).json();
  } catch (error) {
    throw new ApiError("unreachable", String(error));
  }
}

// Only those whose kinds of nodes this server has.
export async function fetchExamples() {
  const all = Object.entries(files).map(async ([key, file]) => ({ key, workflow: await fetchExample(file) }));
  return (await Promise.all(all)).filter(({ workflow }) => workflow.apps.every(({ template }) => findType(template)));
}
