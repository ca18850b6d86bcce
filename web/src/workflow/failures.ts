import { isRecord, parseJson } from "../api/json";
import { t } from "../state/language";
import type { Node, Runtime } from "./document";
import { findType, inWords } from "./nodeTypes";
import { settingsOf } from "./settings";
import { asText, expressionsIn } from "./values/expression";

// Why a node failed, for the person who has to fix it.
export interface Failure {
  // In the user's language.
  text: string;
  // The original message of a script, a database or another service.
  detail: string;
  // The key of the setting to look at, where one is to blame.
  setting?: string;
  // The line in the setting's code.
  line?: number;
}

const maxValue = 80;
const unreadable = ["no_number", "no_boolean", "no_date"];

// A failure that went to an error branch, or ended the run, is stored as the record that such a branch gets.
function messageOf(error: string): string {
  const record = parseJson(error);
  return isRecord(record) && typeof record.Error === "string" ? record.Error : error;
}

// The expression in a setting that gave an empty text where something else was needed.
function emptyExpression(written: unknown, ran: unknown): string | undefined {
  if (typeof written === "string") return asText(ran).trim() ? undefined : expressionsIn(written)[0];
  if (!written || !ran || typeof written !== "object" || typeof ran !== "object") return undefined;
  return Object.entries(written)
    .map(([key, part]) => emptyExpression(part, (ran as Record<string, unknown>)[key]))
    .find(Boolean);
}

// The advice is the text "mend." and the reason's code. "nameOf" says in words what an expression stands for.
export function explainFailure(node: Node, runtime: Runtime, nameOf: (expression: string) => string): Failure {
  const { error, reason, parameters, earlierError = "" } = runtime;
  if (!reason) return { text: t("mend.other"), detail: messageOf(error || earlierError) };
  const { code, detail = "" } = reason;
  // A message that the author raised needs no advice.
  if (code === "raised" && detail) return { text: detail, detail: "" };

  const values = { ...reason.values };
  const isEmpty = unreadable.includes(code) && !values.value?.trim();
  const empty = isEmpty && emptyExpression(node.parameters[reason.setting!], parameters?.[reason.setting!]);
  const advice = isEmpty ? "mend.empty" : `mend.${code}`;
  if (values.value?.length > maxValue) values.value = `${values.value.slice(0, maxValue)}…`;
  const setting = settingsOf(node).find(({ key }) => key === reason.setting);
  // A sample is no setting of the form.
  const title = inWords(
    (setting ?? findType(node.template)?.settings?.find(({ key }) => key === reason.setting))?.title,
  );
  return {
    text: t(advice, { setting: empty ? nameOf(empty) : title || (reason.setting ?? ""), ...values }),
    detail,
    setting: setting?.key,
    line: values.line ? Number(values.line) : undefined,
  };
}
