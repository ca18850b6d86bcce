import { t } from "../state/language";
import type { Node } from "./document";
import { isRecord, parseJson } from "./json";
import { inWords } from "./nodeTypes";
import { settingsOf } from "./settings";

// Why a node failed, for the person who has to mend it. The server tells it in English, and for programs.
export interface Failure {
  // In the user's language.
  text: string;
  // What a script, a database or another service said itself.
  detail: string;
  // The key of the setting to look at, where one is to blame.
  setting?: string;
  // In its code.
  line?: number;
}

// The server's words, the text that stands for them, and the settings of which the node's first is to blame. Named
// groups fill the text; one named "detail" is shown as it is.
const known: [RegExp, string, ...string[]][] = [
  [/^(url|expr|code) should be set|^invalid sql$/, "empty", "url", "expr", "code", "sql"],
  [/^name(\/desc is)? required|^properties is required|^Module\/Method is required/, "incomplete"],
  [/^timeout should/, "no_time", "timeout"],
  [/^(execute command timeout|context deadline exceeded|no complete answer within)/, "too_slow", "timeout", "url"],
  [/^no answer from the database|^the database can't be reached in time/, "too_slow", "timeout"],
  [/^the run takes too long for the engine/, "too_long_for_fast"],
  [/^the run has taken a million steps/, "endless"],
  [/^interrupted by a restart/, "restart"],

  [/^the address (must begin|can't be read)/, "address", "url"],
  [/^Could not resolve host: (?<host>\S+)/, "unknown_host", "url"],
  [/^(?<detail>(Failed to connect|Couldn't connect|Recv failure|Empty reply).*)/s, "no_connection", "url"],
  [/^(?<detail>(Open)?SSL.*)/s, "certificate", "url"],
  [/^invalid headers parameters|^a header's name|^the header /, "pairs", "headers"],
  [/^invalid query parameters/, "pairs", "query_parameters"],
  [/ status code==(?<status>\d+), not 200/, "status", "url"],
  [/^field:(?<name>.*) can not find matched elements/s, "nothing_found", "extract"],
  [/^field:(?<name>.*) xpathnot a valid/s, "selector", "extract"],
  [/^"(?<value>.*)" is no CSS selector/s, "no_selector", "extract"],
  [/^the element size of fields is not equal:(?<detail>.*)/s, "uneven", "extract"],

  [/^\[\d+\]的value\d:(?<value>.*) not (number|integer), invalid$/s, "no_number", "condition_list"],
  [/^\[\d+\]的value\d:(?<value>.*) not bool value$/s, "no_boolean", "condition_list"],
  [/^\[\d+\]的value\d:(?<value>.*) invalid format$/s, "no_date", "condition_list"],
  [/^\[\d+\]的value\d:(?<value>.*) invalid regular expression$/s, "no_pattern", "condition_list"],

  [/^(?<program>\S+) is not installed on the server: .* (?<package>\S+)$/, "not_installed"],
  [/^can not use dangerous function: (?<name>.*)/, "forbidden", "code"],
  [/^the code has no function main_handler|Can't find variable: main_handler$/, "no_handler", "code", "snippet"],
  [/^the project has no snippet/, "gone", "snippet"],

  [/^invalid credential id/, "no_credential", "cred"],
  [/^no limit found in sql|^limit too large/, "limit", "sql"],
  [
    /^(?<detail>(Can't connect to|Access denied|Unknown (server|database)|connection to server).*)/s,
    "no_database",
    "cred",
  ],

  [/^\d+ (not exist|is not permitted)!$/, "gone", "child_workflow_id"],
  [/^\d+ is not enabled!$/, "child_off", "child_workflow_id"],
  [/^(\w+ )?is not exist$/, "gone", "key"],
  [/^(?<value>.*) is not number format$/s, "no_number", "value", "key"],
];

// The node's own words, without the records and prefixes that the server puts around them.
function reasonOf(error: string): string {
  const record = parseJson(error);
  if (isRecord(record) && typeof record.Error === "string") return reasonOf(record.Error);
  return error
    .replace(/^NewApp AppInst\(.*?, index:\d+-\d+\) error:/s, "")
    .replace(/^App Name:.*?,Template: [\w-]+,error:/s, "")
    .replace(/^(GET|POST|PUT|PATCH|DELETE|HEAD)( \S*)?: /, "")
    .trim();
}

// A script runs from a file with a long name that nobody chose. Where its interpreter was at the time helps nobody.
const tidied = (words: string) =>
  words
    .replace(/(\/[^\s"'/]+)*\/\d+#[^\s"'/:()]+(\.\w+)/g, "script$2")
    .replace(/^condition:\d+: |\n\s+at .*node:internal.*|\nNode\.js v.*|\nexit status \d+$/g, "")
    .trim();

// Python names the place of the mistake last, the others first.
function lineIn(words: string): number | undefined {
  const python = [...words.matchAll(/"script\.py", line (\d+)/g)].at(-1);
  const found = python ?? /\bscript(?:\.\w+)?(?:: ?| on line |: line )(\d+)/.exec(words);
  return found ? Number(found[1]) : undefined;
}

export function explainFailure(node: Node, error: string): Failure {
  const reason = reasonOf(error);
  const settings = settingsOf(node);
  const first = (keys: string[]) => keys.flatMap((key) => settings.filter((setting) => setting.key === key)).at(0);

  const raised = node.template === "throw-exception" && parseJson(reason);
  if (isRecord(raised))
    return { text: [raised.name, raised.content].filter(Boolean).join(": ") || t("mend.raised"), detail: "" };

  for (const [pattern, key, ...keys] of known) {
    const match = pattern.exec(reason);
    const setting = first(keys);
    // A script may print the same words for reasons of its own.
    if (!match || (keys.length > 0 && !setting)) continue;
    const { detail = "", ...words } = match.groups ?? {};
    if (words.value?.length > 80) words.value = `${words.value.slice(0, 80)}…`;
    return { text: t(`mend.${key}`, { setting: inWords(setting?.title), ...words }), detail, setting: setting?.key };
  }

  const detail = tidied(reason);
  const setting = first(["code", "snippet", "sql", "expr", "extract"])?.key;
  const line = setting === "code" ? lineIn(detail) : undefined;
  if (line) return { text: t("mend.code_line", { line }), detail, setting, line };
  const key = { sql: "statement", code: "code", snippet: "code", expr: "code" }[setting ?? ""] ?? "other";
  return { text: t(`mend.${key}`), detail, setting };
}
