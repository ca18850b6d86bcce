import type { Call } from "../api/workflows/relations";
import { t } from "../state/language";
import type { Branch } from "./CallTree.vue";

// One tree for each that calls others and isn't called itself, and one for each cycle that none of them reaches. A
// node's callees are listed only once in a tree, so cycles end.
export function callTrees<Id>(calls: Call<Id>[], describe: (id: Id) => Omit<Branch, "branches">): Branch[] {
  const reached = new Set<Id>();

  function grow(id: Id, seen: Set<Id>): Branch {
    const own = seen.has(id) ? [] : calls.filter(({ source }) => source === id);
    seen.add(id);
    reached.add(id);
    const branches = own.map(({ target, nodeName }) => ({
      ...grow(target, seen),
      note: nodeName && t("calls.by", { name: nodeName }),
    }));
    return { ...describe(id), branches };
  }

  const called = new Set(calls.map(({ target }) => target));
  const callers = calls.map(({ source }) => source);
  const roots = [...callers.filter((id) => !called.has(id)), ...callers];
  return roots.flatMap((id) => (reached.has(id) ? [] : [grow(id, new Set())]));
}
