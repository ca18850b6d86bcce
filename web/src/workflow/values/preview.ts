import { fillText } from "./escaping";
import { absent, asText, expressionsIn } from "./expression";

export interface Preview {
  text: string;
  // Every value in it is known.
  complete: boolean;
  lacksPart: boolean;
  // The run would refuse the address, since a value puts ".." into its path.
  leadsUp: boolean;
}

// The text as a run would see it; undefined when none of its values is known.
export function preview(text: string, valueOf: (expression: string) => unknown, escaping = ""): Preview | undefined {
  const values = expressionsIn(text).map((expression) => valueOf(expression));
  if (values.every((value) => value === undefined)) return undefined;
  const texts = values.map((value) => (value === undefined ? undefined : value === absent ? "" : asText(value)));
  return {
    ...fillText(text, texts, escaping),
    complete: !values.includes(undefined),
    lacksPart: values.includes(absent),
  };
}
