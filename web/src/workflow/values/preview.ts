import { isRecord, parseJson } from "../../api/json";
import { escapingFor, fillText } from "./escaping";
import { absent, asText, expressionsIn } from "./expression";

export interface Preview {
  text: string;
  // Every value in it is known.
  complete: boolean;
  lacksPart: boolean;
  // The run would refuse the address, since a value puts ".." into its path.
  leadsUp: boolean;
}

type ValueOf = (expression: string) => unknown;

// How the server writes values into a setting, given the node's other ones.
export function escapingOf(
  { escaping, typedBy }: { escaping?: string; typedBy?: string },
  parameters: Record<string, unknown>,
  valueOf: ValueOf,
): string | undefined {
  if (!typedBy) return escaping;
  const text = asText(parameters[typedBy]);
  const headers = parseJson(preview(text, valueOf)?.text ?? text);
  const types = Object.entries(isRecord(headers) ? headers : {}).filter(([name]) => /^content-type$/i.test(name));
  return escapingFor(asText(types.at(-1)?.[1]));
}

// For each value, its surroundings are read. Beyond this many letters the page would stall at every key.
const maxRead = 10_000_000;

// The text as a run would see it; undefined when none of its values is known.
export function preview(text: string, valueOf: ValueOf, escaping = ""): Preview | undefined {
  const values = expressionsIn(text).map((expression) => valueOf(expression));
  if (values.every((value) => value === undefined)) return undefined;
  const texts = values.map((value) => (value === undefined ? undefined : value === absent ? "" : asText(value)));
  const isTooMuch = values.length * text.length > maxRead;
  return {
    ...(isTooMuch ? { text: "…", leadsUp: false } : fillText(text, texts, escaping)),
    complete: !isTooMuch && !values.includes(undefined),
    lacksPart: values.includes(absent),
  };
}
