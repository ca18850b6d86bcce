import { lazily } from "../layout/lazily";
import { loadPart } from "../state/parts";

const load = () => import("./CodeField.vue");

// Loaded lazily, because the library for code is large.
export const CodeField = lazily(load);
// Resolves once one that is shown now can get the focus, or can't be loaded.
export const codeFieldIsThere = () => loadPart(load).catch(() => {});
