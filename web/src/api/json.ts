interface RawJson {
  rawJSON?: (digits: string) => object;
  isRawJSON?: (value: unknown) => boolean;
}

const { rawJSON, isRawJSON } = JSON as RawJson;

// A number that is kept as its digits. JSON.stringify writes them as they came.
export const isLongNumber = (value: unknown): boolean => isRawJSON?.(value) ?? false;

// Ids of other systems often have more digits than a number here can hold. Older browsers round them.
export function parseExactly(text: string) {
  // Looking at every value takes ten times as long.
  if (!rawJSON || !/[:,[]\s*-?\d{16}/.test(text)) return JSON.parse(text);
  return JSON.parse(text, (_, value, context?: { source?: string }) =>
    typeof value === "number" && !Number.isSafeInteger(value) && /^-?\d+$/.test(context?.source ?? "")
      ? rawJSON(context!.source!)
      : value,
  );
}

// Undefined for a text that is no JSON.
export function parseJson(text: string): unknown {
  try {
    return parseExactly(text);
  } catch {
    return undefined;
  }
}

export const isRecord = (value: unknown): value is Record<string, unknown> =>
  typeof value === "object" && value !== null && !Array.isArray(value);

export const prettyJson = (value: unknown): string => JSON.stringify(value, null, 2);
