import { mayChange } from "../state/rights";
import type { Runtime } from "../workflow/document";

// What read-only members get instead of a value that may hold a secret.
export const isMask = (value: unknown) => !mayChange.value && value === "****";

export const isMasked = ({ output, error }: Runtime) => isMask(error) || isMask(output?.at(-1));
