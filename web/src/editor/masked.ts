import { mayChange } from "../state/rights";
import type { Runtime } from "../workflow/document";

// What members who may only look get in the place of a value that may hold a secret.
export const isMask = (value: unknown) => !mayChange.value && value === "****";

export const isMasked = ({ output, error }: Runtime) => isMask(error) || isMask(output?.at(-1));
