import { shallowRef } from "vue";
import { listWorkflowNames } from "../api/workflows/workflows";

const names = shallowRef(new Map<string, string>());
const asked = new Set<string>();

// Of a workflow that an agent names by its id; "" until it is known.
export function workflowName(id: string): string {
  if (!names.value.has(id) && !asked.has(id)) {
    asked.add(id);
    // Without them, the id has to do.
    listWorkflowNames().then(
      (list) => (names.value = new Map(list.map(({ value, label }) => [String(value), label]))),
      () => {},
    );
  }
  return names.value.get(id) ?? "";
}
