import { computed, shallowRef } from "vue";

// An immutable value with undo history.
export function useHistory<Value>(first: Value) {
  const value = shallowRef(first);
  const past = shallowRef<Value[]>([]);
  const future = shallowRef<Value[]>([]);
  let mark = "";
  let markedAt = 0;

  // Changes with the same mark in quick succession, such as typing, are undone together.
  function change(next: Value, same = "") {
    if (next === value.value) return;
    const now = Date.now();
    if (!same || same !== mark || now - markedAt > 1500) past.value = [...past.value.slice(-199), value.value];
    mark = same;
    markedAt = now;
    future.value = [];
    value.value = next;
  }

  // Leads back to nothing before it.
  function restart(next: Value) {
    past.value = [];
    future.value = [];
    mark = "";
    value.value = next;
  }

  function undo() {
    if (past.value.length === 0) return;
    future.value = [value.value, ...future.value];
    value.value = past.value.at(-1)!;
    past.value = past.value.slice(0, -1);
    mark = "";
  }

  function redo() {
    if (future.value.length === 0) return;
    past.value = [...past.value, value.value];
    value.value = future.value[0];
    future.value = future.value.slice(1);
    mark = "";
  }

  return {
    value,
    change,
    restart,
    undo,
    redo,
    canUndo: computed(() => past.value.length > 0),
    canRedo: computed(() => future.value.length > 0),
  };
}

export type History<Value> = ReturnType<typeof useHistory<Value>>;
