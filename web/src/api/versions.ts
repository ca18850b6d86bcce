import { ApiError, isRefusal } from "./call";

// What people open, change and save as a whole comes with its version. A save that names it never replaces a newer one.
export interface Versioned {
  currentVersion: string;
}

const code = "requestError.changed";

// Somebody else has saved a newer one.
export const isOutdated = (error: unknown): boolean => isRefusal(error, code);
export const outdated = () => new ApiError(code, "");
