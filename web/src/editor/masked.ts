import { mayChange } from "../session/rights";
import type { Runtime } from "../workflow/document";

// What read-only members get instead of a value that may hold a secret, or instead of an address's token.
export const isMask = (value: unknown) => !mayChange.value && /^(.*\/)?\*{4}$/.test(String(value));

export const isMasked = ({ output, error }: Runtime) => isMask(error) || isMask(output?.at(-1));
