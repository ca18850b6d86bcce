import { absent, asText, expressionPattern } from "./expression";
import { takenApart, withoutExpressions } from "./json";

const isStructure = (text: string) => typeof takenApart(text) !== "string";

// Within a longer text the server writes a value so that it can't leave its quotes, and so that JSON stays JSON.
function embedded(value: string, text: string, at: number): string {
  const escaped = JSON.stringify(value).slice(1, -1);
  if (isStructure(withoutExpressions(text))) {
    const quotes = text.slice(0, at).replace(/\\./g, "").split('"').length - 1;
    if (quotes % 2 === 1) return escaped;
    if (isStructure(value)) return value;
  }
  return escaped.replaceAll("'", "\\'");
}

export interface Preview {
  text: string;
  // Every value in it is known.
  complete: boolean;
  lacksPart: boolean;
}

// The text as a run would see it; undefined when none of its values is known. `quoted`: the text will stand between the
// quotes of a JSON text, whose reader undoes the escapes.
export function preview(text: string, valueOf: (expression: string) => unknown, quoted = false): Preview | undefined {
  const values: unknown[] = [];
  const filled = text.replace(expressionPattern(), (whole, expression, at) => {
    const value = valueOf(expression);
    values.push(value);
    if (value === undefined) return "…";
    if (value === absent) return "";
    return quoted || whole === text ? asText(value) : embedded(asText(value), text, at);
  });
  if (values.every((value) => value === undefined)) return undefined;
  return { text: filled, complete: !values.includes(undefined), lacksPart: values.includes(absent) };
}
