import { t } from "../state/language";
import type { Node, Runtime } from "./document";
import { isRecord, parseJson } from "./json";
import { inWords } from "./nodeTypes";
import { settingsOf } from "./settings";

// Why a node failed, for the person who has to mend it.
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

const maxValue = 80;

// A failure that went to an error branch, or ended the run, is stored as the record that such a branch gets.
function messageOf(error: string): string {
  const record = parseJson(error);
  return isRecord(record) && typeof record.Error === "string" ? record.Error : error;
}

// The advice is the text "mend." and the reason's code.
export function explainFailure(node: Node, { error, reason }: Runtime): Failure {
  if (!reason) return { text: t("mend.other"), detail: messageOf(error) };
  const { code, detail = "" } = reason;
  // The author's own words need no advice.
  if (code === "raised" && detail) return { text: detail, detail: "" };

  const values = { ...reason.values };
  if (values.value?.length > maxValue) values.value = `${values.value.slice(0, maxValue)}…`;
  const setting = settingsOf(node).find(({ key }) => key === reason.setting);
  return {
    text: t(`mend.${code}`, { setting: inWords(setting?.title) || (reason.setting ?? ""), ...values }),
    detail,
    setting: setting?.key,
    line: values.line ? Number(values.line) : undefined,
  };
}
