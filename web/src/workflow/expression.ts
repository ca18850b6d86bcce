// An expression between double braces, as the server recognises it.
export const expressionPattern = () => /\{\{([\w \t\n\f\r.\-*#()]*)\}\}/g;

// Parts of a path that an expression can hold.
export const maybePart = (part: string): boolean => /^[\w \-]+$/.test(part);

export type Outputs = Map<string, unknown[]>;

function step(value: unknown, part: string): unknown {
  if (Array.isArray(value)) return part === "#" ? value.length : value.at(Number(part));
  return value && typeof value === "object" ? (value as Record<string, unknown>)[part] : undefined;
}

// The value behind "node.output.0.name" among the outputs at hand; undefined when nobody knows yet.
export function evaluate(expression: string, outputs: Outputs): unknown {
  const [id, member, ...path] = expression.trim().split(".");
  if (member?.toLowerCase() !== "output" || !outputs.has(id)) return undefined;
  return path.reduce<unknown>(step, outputs.get(id));
}

export const asText = (value: unknown): string =>
  value === undefined || value === null ? "" : typeof value === "string" ? value : JSON.stringify(value);

// The text as a run would see it; undefined when it has no expression, or one that nobody knows yet.
export function preview(text: string, outputs: Outputs): string | undefined {
  let known = false;
  const whole = text.replace(expressionPattern(), (_, expression) => {
    const value = evaluate(expression, outputs);
    if (value !== undefined) known = true;
    return value === undefined ? "…" : asText(value);
  });
  return known ? whole : undefined;
}
